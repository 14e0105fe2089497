import { renameSync } from 'node:fs';
import { expect, test } from 'vitest';
import { intakeStage } from './intakeStage.ts';
import { Reach } from './workWithinReach.ts';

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
