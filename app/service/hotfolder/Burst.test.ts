import { expect, it } from 'vitest';
import { Burst } from './Burst.ts';

/** Summaries as "waiting/total", "job" for a job; an end is marked with `!` when the inbox is empty, with `?` in a stall. */
const cases: [what: string, story: string][] = [
  ['the first summaries after a start say nothing', '0/0 0/0'],
  ['a burst ends once', 'job job 1/2 job 0/3! 0/3 0/3'],
  ['a burst may begin with files that wait', '2/0 0/2!'],
  ['a single job may come between two empty summaries', '0/0 job 0/1! job 0/2!'],
  ['a stall ends it once, and the empty inbox again', 'job 4/1 4/1 4/1 4/1 4/1 4/1? 4/1 4/1 0/5! 0/5'],
  [
    'progress arms the stall anew',
    'job 4/1 4/1 4/1 4/1 4/1 4/1? 4/1 3/2 3/2 3/2 3/2 3/2 3/2? 3/2 2/3 2/3 2/3 2/3 2/3 1/4 1/4',
  ],
];

it.each(cases)('%s', (_, story) => {
  const burst = new Burst();
  const told = story.split(' ').map((step) => {
    const [plain] = step.split(/[!?]/);
    if (plain === 'job') burst.onJob();
    const [waiting, total] = plain!.split('/').map(Number);
    const end = plain === 'job' ? null : burst.onSummary(waiting!, total!);
    return plain + (end ? { 'inbox-empty': '!', 'stall-fallback': '?' }[end] : '');
  });
  expect(told.join(' ')).toBe(story);
});
