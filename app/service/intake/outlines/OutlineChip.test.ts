import { expect, test, vi } from 'vitest';
import type { OutlineStatus } from '../../../shared/intake/outlineCopies.ts';
import { intakeStage } from '../intakeStage.ts';
import { OutlineChip } from './OutlineChip.ts';

test('copies with pages that keep text are told of with the batch of their files, as long as it is the last', async () => {
  const { core, bus } = intakeStage();
  const chip = new OutlineChip(core, () => null);
  const statuses: OutlineStatus[] = [];
  bus.addObserver('IntakeOutlineStatus', null, (status) => void statuses.push(status));
  const file = { resultKey: 'S1', folder: '/Kim', substitute: false, deadlineS: 1200, maxPages: 1000 };
  const first = { ...file, fileName: 'a.pdf' };
  const second = { ...file, fileName: 'b.pdf' };
  const receive = () => {
    const job = core.jobs.add('download');
    core.jobs.finish(job, 'done');
    return core.jobs.batchIdOf(job);
  };

  const batchId = receive();
  for (const each of [first, second]) chip.noteBatch(each, batchId);
  chip.notePartial(first, 12);
  chip.notePartial(second, 3);
  expect(chip.status().batchPartial).toBeNull();
  await vi.waitFor(() => expect(statuses).toMatchObject([{ batchPartial: { batchId, files: 2, pages: 15 } }]));
  chip.notePartial(second, null); // It waits for another copy.
  expect(chip.status().batchPartial).toEqual({ batchId, files: 1, pages: 12 });

  const next = receive();
  await vi.waitFor(() => expect(core.jobs.lastBatchId()).toBe(next));
  expect(chip.status().batchPartial).toBeNull();
});
