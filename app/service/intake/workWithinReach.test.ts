import { renameSync } from 'node:fs';
import { expect, test, vi } from 'vitest';
import { intakeFolderRef } from '../../shared/intake/orderInfo.ts';
import { SerialQueue } from '../../shared/serial.ts';
import { intakeStage } from './intakeStage.ts';
import { Reach, workWithinReach } from './workWithinReach.ts';

test('whoever works in a folder hears that it was away, though others have found out', async () => {
  const { base } = intakeStage();
  const [one, other] = [new Reach(base), new Reach(base)];
  for (const reach of [one, other]) reach.begin();
  renameSync(base, `${base} away`);
  expect(await one.wasLost()).toBe(true);
  renameSync(`${base} away`, base);
  await expect(other.confirm()).rejects.toThrow();
  for (const reach of [one, other]) reach.end();

  other.begin();
  await other.confirm();
  other.end();
});

test('files whose share is back are work that is still to be done, also before their turn', async () => {
  const { base, core } = intakeStage();
  const about = { file: 'a.pdf', folder: base, intake: intakeFolderRef('', '', null, null), contentCode: null };
  const ref = { ...about, origName: 'a.pdf', fileKey: core.jobs.add('download', about) };
  const queue = new SerialQueue();
  renameSync(base, `${base} away`);
  const work = workWithinReach(core, queue, { ref, policy: { baseDir: base } }, async () => 'done');
  await vi.waitFor(() => expect(core.jobs.busy).toBe(false));
  let endOther = () => {};
  void queue.run(() => new Promise<void>((resolve) => (endOther = resolve)));
  renameSync(`${base} away`, base);
  await vi.waitFor(() => expect(core.jobs.busy).toBe(true));
  endOther();
  expect(await work).toBe('done');
});
