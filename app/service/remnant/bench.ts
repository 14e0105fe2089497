/*
 * Measures how long a remnant takes to fill, and how long the search for the highest lift of a
 * group takes. Both begin with the room that five strips leave on the sample bin, and both use one
 * placer. The fill reports the shortest of five rounds. The lift search goes over one filled
 * remnant twice, with and without the quick check of ShiftedGroup, and throws when the answers
 * differ.
 */
import { ShiftedGroup } from '../../lib/node-nofit/index.ts';
import { getPolygonBounds, type Polygon } from '../../shared/geometry/polygon.ts';
import { copiesOf, GAP, layRows, sampleBin, shapes, silentLogger } from '../grid/sampleSheets.ts';
import { type OutlinedPlacement, placedOutlines } from '../placement/records.ts';
import { type GroupLift, highestGroupLift } from './groupLift.ts';
import { standing } from './PlacedCopy.ts';
import type { Remnant } from './Remnant.ts';
import { RemnantPlacement } from './RemnantPlacement.ts';
import { extractRemnantStraightLine } from './remnantBin.ts';

/** On 600 × 400 mm with register marks, below a first group of strips. */
export const benchmarks = [
  ...[50, 100, 200, 300, 400].map((copies) => ({
    name: `remnant filled with ${copies} copies, all steps`,
    run: async () => ({ value: Math.round(await fastest(copies)), unit: 'ms' }),
  })),
  { name: 'how far a part can rise with its neighbours (every position tried)', run: groupLifts },
];

const { bin } = sampleBin();
const placer = new RemnantPlacement({ spacing: GAP });
placer.setLogger(silentLogger);

async function remnantBelowStrips(): Promise<Polygon> {
  const strips = await layRows(copiesOf(shapes.strip(180, 12), 5), bin);
  return extractRemnantStraightLine(bin, placedOutlines(strips.placements[0]!), GAP)!;
}

async function fastest(copies: number): Promise<number> {
  const remnant = await remnantBelowStrips();
  let shortest = Number.POSITIVE_INFINITY;
  for (let round = 0; round < 5; round++) {
    // A part of another size every time, so that nothing known from the round before helps.
    const paths = copiesOf(shapes.heart(21 + round / 50), copies);
    // The clock starts once the copies are made, so that only the placing counts.
    const started = performance.now();
    const { unplaced } = await placer.placePathsInRemnant(paths, remnant, null);
    shortest = Math.min(shortest, performance.now() - started);
    if (unplaced.length > 0) throw new Error(`${unplaced.length} of ${copies} copies found no place`);
  }
  return shortest;
}

/** For single parts of a full sheet, against a look at the outlines for every position; both must agree. */
async function groupLifts() {
  const binPolygon = await remnantBelowStrips();
  const result = await placer.placePathsInRemnant(copiesOf(shapes.heart(24), 300), binPolygon, null, { groupIndex: 1 });
  const remnant = sheetOf(result.placements[0]!, binPolygon);
  // Indices 100, 117 and so on up to 253: the first group has to hold at least 254 copies.
  const parts = Array.from({ length: 10 }, (_, index) => 100 + index * 17);
  const lifts = () => parts.map((part) => highestGroupLift(remnant, part, new Set(), () => true));
  const quick = timed(lifts);
  const { mayFit } = ShiftedGroup.prototype;
  // Replaced on the prototype, since highestGroupLift creates its groups itself. With true for
  // every position, the decision is left to the outline checks in mayStand.
  ShiftedGroup.prototype.mayFit = () => true;
  let plain: ReturnType<typeof timed<(GroupLift | null)[]>>;
  try {
    plain = timed(lifts);
  } finally {
    // Put back even when a lift throws; otherwise whatever runs later in this process would go
    // without the quick check.
    ShiftedGroup.prototype.mayFit = mayFit;
  }
  if (JSON.stringify(plain.answer) !== JSON.stringify(quick.answer)) throw new Error('The answers differ');
  return { value: Math.round((quick.ms / parts.length) * 100) / 100, unit: 'ms', ratio: plain.ms / quick.ms };
}

function sheetOf(placements: readonly OutlinedPlacement[], binPolygon: Polygon): Remnant {
  return {
    binPolygon,
    binBounds: getPolygonBounds(binPolygon),
    padding: GAP,
    externalExclusions: [],
    groupIndex: 2,
    scanStep: 0.2,
    coarseScanStep: 4,
    placed: placements.map(({ id, polygon, x, y }) => {
      const { minX, minY } = getPolygonBounds(polygon);
      // A record's x and y shift the polygon, while standing takes the corner of its box. So the
      // polygon's own corner is added: one that begins at 3 and is shifted by 10 stands at 13.
      return standing({ id, polygon }, 0, { x: x + minX, y: y + minY });
    }),
    logger: silentLogger,
    isInsideBin: (outline) => placer.polygonInsideBin(outline, binPolygon),
    pause: async () => undefined,
  };
}

function timed<Answer>(work: () => Answer): { ms: number; answer: Answer } {
  const started = performance.now();
  const answer = work();
  return { ms: performance.now() - started, answer };
}
