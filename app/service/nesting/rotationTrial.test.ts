import { expect, it } from 'vitest';
import { units } from '../grid/sampleSheets.ts';
import { groupPlacers } from '../groupflow/groupPlacers.ts';
import { nfp, sampleJob } from '../groupflow/sampleJob.ts';
import { simulateRotationEfficiency } from './rotationTrial.ts';

it('finds the turns that place the most copies, and goes on when a trial fails', async () => {
  // Upright, the bars do not fit between the borders of the sheet; lying, all of them do with the gap as it is.
  const sheet = { nestWidth: 220, nestHeight: 70, registerMark: 0, gap: 2, nfpGap: 2 };
  const bar = [0, 0, 15, 0, 15, 100, 0, 100].map(units);
  const outline = [0, 2, 4, 6].map((at) => ({ x: bar[at]!, y: bar[at + 1]! }));
  const job = sampleJob([[{ name: 'bar', outline, quantity: 4 }]], sheet);
  const placers = groupPlacers(job);
  const items = job.order.groupedItems['Group_0']!;
  const missing = { ...items[0]!, uuid: 'missing', folderPath: 'nowhere' };

  const failing = {
    calculateAllNFPs: (...order: Parameters<typeof placers.calculateAllNFPs>) => {
      if (order[0][0]?.rotation === 45) throw new Error('no answer');
      return placers.calculateAllNFPs(...order);
    },
  };
  const options = [[0], [45], [0, 90], [90]];
  const trial = await simulateRotationEfficiency(job, failing, [missing, ...items], job.getOutlineBin(), options);
  await nfp.stop();

  expect(trial.bestRotations).toEqual([90]);
  expect(
    trial.results.map(({ rotations, placedCount, totalCount, error }) => [rotations, placedCount, totalCount, error]),
  ).toEqual([
    [[90], 4, 4, undefined],
    [[0, 90], 2, 4, undefined],
    [[0], 0, 4, undefined],
    [[45], 0, 0, 'no answer'],
  ]);
});
