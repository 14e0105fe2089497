import { copiesOf, layRows, sampleBin, shapes } from './sampleSheets.ts';

const { bin } = sampleBin();

/** On 600 × 400 mm with register marks; every size fits. */
export const benchmarks = [50, 100, 200, 300, 400].map((copies) => ({
  name: `rows of ${copies} copies of one part`,
  run: async () => ({ value: await fastest(copies), unit: 'ms' }),
}));

async function fastest(copies: number): Promise<number> {
  let shortest = Number.POSITIVE_INFINITY;
  for (let round = 0; round < 20; round++) {
    // A part of another size every time, so that nothing known from the round before helps.
    const paths = copiesOf(shapes.heart(22 + round / 50), copies);
    const started = performance.now();
    const { unplaced } = await layRows(paths, bin);
    shortest = Math.min(shortest, performance.now() - started);
    if (unplaced.length > 0) throw new Error(`${unplaced.length} of ${copies} copies found no place`);
  }
  return Math.round(shortest * 10) / 10;
}
