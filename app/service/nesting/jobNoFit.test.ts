import { expect, it } from 'vitest';
import { loadPolygons } from '../groupflow/loadPolygons.ts';
import { nfp, sampleJob, singleParts } from '../groupflow/sampleJob.ts';
import { jobNoFit } from './jobNoFit.ts';

it('answers as the service with its processes does', async () => {
  const job = sampleJob([singleParts(5)]);
  const outlines = (await loadPolygons(job, job.order.groupedItems['Group_0']!)).map(({ polygon }) => polygon);
  const pairs = outlines.flatMap((B) => [
    ...outlines.map((A) => ({ A, B, inside: false })),
    { A: job.getOutlineBin(), B, inside: true },
  ]);
  const answers = await jobNoFit(job.nestOptions).respondToBatchCalculateNFP({ pairs });
  expect(answers).toEqual(await nfp.respondToBatchCalculateNFP({ pairs }));
  expect(answers.every((answer) => answer?.length)).toBe(true);
  await nfp.stop();
});
