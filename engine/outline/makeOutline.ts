import { readWhenFree, writeWhole } from '../../app/node/filesNow.ts';
import { partOutline } from './partOutline.ts';
import { readCutLine, writeOutline } from './svg.ts';

export interface OutlineJob {
  cutLinePath: string;
  outputPath: string;
  samples: number;
  tolerance: number;
  decimals: number;
  growth: number;
  /** Grows the outline by this share of what dividing curves and leaving out points may cost, if that is more. */
  adaptiveGrowth?: number;
}

/** Turns a cut line into the polygon that nesting places. */
export function makeOutline(job: OutlineJob): void {
  const { samples, tolerance, decimals, growth, adaptiveGrowth = 0 } = job;
  const cutLine = readCutLine(readWhenFree(job.cutLinePath).toString());
  const outline = partOutline(cutLine.curves, cutLine.ratio, {
    samples,
    tolerance,
    decimals,
    growth: (deviation) => Math.max(growth, adaptiveGrowth * Math.max(tolerance, deviation)),
  });
  writeWhole(job.outputPath, Buffer.from(writeOutline(outline, cutLine)));
}
