/*
 * Runs lists of changes through a `JobSnapshots` whose `ask` is fed from a prepared queue and
 * whose `tell` collects what comes out. The snapshots share job records on purpose, since a change
 * is found by identity and not by content.
 */
import { expect, test } from 'vitest';
import type { IntakeJob, IntakeJobSnapshot } from './intakeJobs.ts';
import { changesSince, JobSnapshots } from './jobChanges.ts';

const job = (id: string, phase = '') => ({ id, phase }) as IntakeJob;
const snapshot = (seq: number, ...jobs: IntakeJob[]) => ({ seq, at: seq, jobs }) as IntakeJobSnapshot;

const [a, b, c] = [job('a'), job('b'), job('c')];
const first = snapshot(1, a, b);
const second = snapshot(2, a, job('b', 'open'), c);
/**
 * Takes the very record of `b` from `second`, so only the loss of `a` counts as a change.
 */
const third = snapshot(4, second.jobs[1]!, c);

function createPage(answers: (IntakeJobSnapshot | null)[] = []) {
  const told: IntakeJobSnapshot[] = [];
  const page = new JobSnapshots(
    async () => answers.shift() ?? null,
    (snapshot) => told.push(snapshot),
  );
  return { page, told, answers };
}

test('a page puts every snapshot together from what has changed', () => {
  const { page, told } = createPage();
  const changes = [changesSince(null, first), changesSince(first, second), changesSince(second, third)];
  expect(changes.map(({ changed, dropped }) => [changed.map(({ id }) => id), dropped])).toEqual([
    [['a', 'b'], []],
    [['b', 'c'], []],
    [[], ['a']],
  ]);
  // The trip through JSON makes new records, as sending would.
  for (const change of changes) page.hear(JSON.parse(JSON.stringify(change)));
  expect(told).toEqual([first, second, third]);
  // `a` was not sent again, so the page must still hold its own record.
  expect(told[1]!.jobs[0]).toBe(told[0]!.jobs[0]);
});

test('a page that has missed something asks for the whole, until it knows the latest', async () => {
  const last = snapshot(5, c);
  const { page, told, answers } = createPage([null, second, last]);
  page.hear(changesSince(first, second)); // It was loaded after the first; and nobody answers.
  await expect.poll(() => answers.length).toBe(2);
  await Promise.resolve();
  expect(told).toEqual([]);

  page.hear(changesSince(second, third));
  // Number 5 is remembered while `second`, number 2, arrives; 5 > 2 makes the page ask once more.
  page.hear(changesSince(third, last)); // The answer is on its way, and may be older.
  await expect.poll(() => told).toEqual([second, last]);
});

test('a job that only a whole snapshot knew does not stay', async () => {
  const whole = snapshot(3, a, b, job('short'));
  const { page, told } = createPage([whole, snapshot(5, a, b)]);
  page.hear(changesSince(snapshot(2), whole));
  await expect.poll(() => told.length).toBe(1);
  // Nothing is dropped here, but three jobs are held against a count of 2.
  page.hear(changesSince(first, snapshot(4, a, b)));
  await expect.poll(() => told.length).toBe(2);
  expect(told[1]!.jobs).toEqual([a, b]);
});
