/*
 * Times the placement scans and the sheet search on made-up wavy outlines. Each benchmark returns
 * a value with its unit, and the two full-sheet scans add a ratio to a plain loop. Sheets are
 * filled one copy after another by a scan; `shortest` takes the times, except for the search,
 * which sets its moves against processor time.
 */
import {
  checkRowCandidates,
  findBestPositionXPriority,
  type Point,
  type Scene,
  SharedSheet,
  SheetSearch,
} from './index.ts';
import { distance, liesInside, rectangle, standing } from './testGeometry.ts';

export const benchmarks = [
  { name: 'position scan of a full sheet (naive loop)', run: async () => fullSheetScan(findBestPositionXPriority) },
  { name: 'row scan of a full sheet (naive loop)', run: async () => fullSheetScan(checkRowCandidates) },
  { name: 'a sheet filled with copies by scans alone', run: async () => filledSheet((round) => round) },
  {
    name: 'a sheet filled with different parts by scans alone',
    // Each copy gets a variant of its own, 1.1 after the last, whereas above all copies of a round
    // share one outline.
    run: async () => filledSheet((round, copy) => round + copy * 1.1),
  },
  { name: 'the search for a fuller sheet, 360 copies of 30 parts', run: async () => searchSpeed() },
];

/** 600 × 400 mm in nesting units, with a gap of 2 mm. */
const sheet = rectangle(0, 0, 170, 113.4);
/**
 * 170 units stand for 600 mm, so 2 mm are 2 × 170 / 600 ≈ 0.567.
 */
const padding = 0.567;
const step = 0.2;
const window = { startX: 0, maxX: 170, startY: 0, maxY: 113.4, rowY: 0, rowMaxY: 113.4 };
const config = { ...window, scanStep: step, padding, exclusionPadding: padding, rotations: [0, 180] };

type FullSheet = Scene & { config: typeof config };

/**
 * Two waves keep the radius between 2.75 and 4.45; `variant` shifts their phases and so changes
 * the shape.
 */
function blob(variant: number): Point[] {
  return Array.from({ length: 60 }, (_, corner) => {
    const angle = (corner / 60) * 2 * Math.PI;
    const radius = 3.6 + 0.6 * Math.sin(3 * angle + variant) + 0.25 * Math.cos(5 * angle + 2 * variant);
    return { x: radius * Math.cos(angle), y: radius * Math.sin(angle) };
  });
}

/**
 * A copy without a valid spot is skipped and the loop goes on, as a later one of another shape may
 * still fit. The result can thus be shorter than `most`.
 */
function fill(variantOf: (copy: number) => number, most: number): Point[][] {
  const placed: Point[][] = [];
  for (let copy = 0; copy < most; copy++) {
    const part = blob(variantOf(copy));
    const spot = findBestPositionXPriority({ part, bin: sheet, exclusions: [], placed, config });
    if (spot.valid) placed.push(standing(part, spot.x, spot.y, spot.rotation));
  }
  return placed;
}

/** Every round brings new parts, so that nothing is known about them beforehand. */
function filledSheet(variantOf: (round: number, copy: number) => number) {
  let round = 0;
  const milliseconds = shortest(5, () => {
    round += 0.01;
    const parts = fill((copy) => variantOf(round, copy), 300).length;
    // A sheet left too empty would give a short time that means nothing.
    if (parts < 250) throw new Error(`Only ${parts} parts found room`);
  });
  return { value: Math.round(milliseconds), unit: 'ms' };
}

/** How fast a scan rules out all positions of a full sheet, against a loop that compares boxes, then outlines. */
function fullSheetScan(scan: (scene: FullSheet) => unknown) {
  const part = blob(0);
  const scene = { part, bin: sheet, exclusions: [], placed: fill(() => 0, 400), config };
  // 850 × 567 steps × 2 rotations = 963,900 positions, with nothing taken off for the size of the
  // part.
  const positions = (170 / step) * (113.4 / step) * config.rotations.length;
  const perPosition = shortest(50, () => scan(scene)) / positions;

  const tried = 20;
  const naively = shortest(2, () => {
    for (let i = 0; i < tried; i++) {
      const outline = standing(part, (i * 37) % 160, (i * 23) % 105);
      if (liesInside(outline, sheet)) scene.placed.every((other) => distance(outline, other, padding) >= padding);
    }
  });
  // Times are in milliseconds: 1e-6 ms a position makes 1,000 million a second. A ratio above 1
  // means the scan beats the loop.
  return { value: Math.round(1e-3 / perPosition), unit: 'million positions/s', ratio: naively / tried / perPosition };
}

/** In one thread, and by its own time: whatever else the machine does then hardly matters. */
function searchSpeed() {
  const parts = Array.from({ length: 30 }, (_, variant) => {
    return { outline: blob(variant), quantity: 12, turns: [0, 90, 180, 270] };
  });
  const best = new SharedSheet(360);
  const request = { parts, bin: sheet, gap: padding, placed: [] };
  let moves = 0;
  const before = process.cpuUsage();
  // The callback counts its own calls and stops the search at the 20,001st, unless the sheet has
  // ended before.
  new SheetSearch(request, best, 1, () => best.hasEnded || ++moves > 20_000).run();
  const { user, system } = process.cpuUsage(before);
  // `cpuUsage` counts in microseconds, hence the factor 1e6.
  return { value: (moves * 1e6) / (user + system), unit: 'moves per second of processor time' };
}

/**
 * Interruptions only lengthen a round, so the minimum is the steadiest measure.
 */
function shortest(rounds: number, work: () => void): number {
  let best = Number.POSITIVE_INFINITY;
  for (let round = 0; round < rounds; round++) {
    const started = performance.now();
    work();
    best = Math.min(best, performance.now() - started);
  }
  return best;
}
