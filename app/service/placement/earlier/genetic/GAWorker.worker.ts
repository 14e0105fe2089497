/*
 * Answers the pool's requests from its own thread. A request carries the parts, the bin and one
 * individual; the parts are sorted and turned as the individual says, laid in rows from the bin's
 * top left corner, and the outlines that result are turned into a fitness. Nothing is kept from
 * one request to the next, so individuals can be scored by different threads and in whatever
 * sequence.
 */
import { overlaps } from '../../../../shared/geometry/overlap.ts';
import { type Path, toPath } from '../../../../shared/geometry/path.ts';
import {
  type Bounds,
  getPolygonBounds,
  type Point,
  type Polygon,
  rotatePolygon,
  translatePolygon,
} from '../../../../shared/geometry/polygon.ts';
import type { PartPlacement, PlacementPath } from '../../records.ts';
import { continued, type RowState } from '../sampling/rowCandidates.ts';
import { addCopy, liesWithin } from '../sampling/VirtualBin.ts';
import { sheetFitness } from '../sheetFitness.ts';
import { answerPool } from '../threads/answerPool.ts';

/** Scores one order of parts by laying them in rows. */

export type GeneticPart = Pick<PlacementPath, 'id' | 'polygon'>;

export interface Individual {
  /** Places in the list of parts, in the order in which they are placed. */
  order: number[];
  /** Degrees, for each place of `order`: parts that change places change their turns too. */
  rotations: number[];
}

export interface GeneticScene {
  paths: readonly GeneticPart[];
  binBounds: Bounds;
  padding: number;
}

export interface Score extends Individual {
  /** Lower is better. */
  fitness: number;
  /**
   * Each x and y is the shift of the part after turning, not the corner where it ends up. A
   * polygon whose bounds start at -5 and that lands at 0 gets a shift of 5.
   */
  placements: PartPlacement[];
  placedCount: number;
}

const BIN_TOLERANCE = 0.01;

answerPool(({ individual, ...scene }: GeneticScene & { individual: Individual }, scale): Score => {
  const { order, rotations } = individual;
  // Rotations go by position in the order: with order [2, 0] and rotations [90, 0] it is part 2
  // that is turned by 90 degrees.
  const parts = order.map((index, at) => ({ ...scene.paths[index]!, rotation: rotations[at]! }));
  const { placements, outlines } = placeParts(parts, scene, scale);
  const { width, height } = scene.binBounds;
  const fitness = sheetFitness(outlines, width * height, parts.length - placements.length);
  return { fitness, placements, placedCount: placements.length, order, rotations };
});

/** Each part goes on in the present row, or else begins a new one below. */
function placeParts(
  parts: readonly (GeneticPart & { rotation: number })[],
  { binBounds: bin, padding }: GeneticScene,
  scale: number,
) {
  const placements: PartPlacement[] = [];
  const outlines: Polygon[] = [];
  const taken: Path[] = [];
  let row: RowState = { y: bin.minY, right: bin.minX, bottom: bin.minY };
  for (const { id, polygon, rotation } of parts) {
    const turned = rotatePolygon(polygon, rotation);
    const { minX, minY, width, height } = getPolygonBounds(turned);
    const corners: Point[] = [];
    // The first part sits right in the corner, without a gap to the bin's edge.
    if (placements.length === 0) corners.push({ x: bin.minX, y: bin.minY });
    else {
      // The sequence of the two corners is the rule for filling: the place beside the last part is
      // tried first, a new row only after it. With neither corner free, the part is left out, the
      // row stays as it was, and later, smaller parts may still go on in it.
      if (row.right + width + padding <= bin.maxX) corners.push({ x: row.right + padding, y: row.y });
      if (row.bottom + padding + height <= bin.maxY) corners.push({ x: bin.minX, y: row.bottom + padding });
    }
    for (const corner of corners) {
      const offset = { x: corner.x - minX, y: corner.y - minY };
      const outline = translatePolygon(turned, offset.x, offset.y);
      // The sums above look at one direction each, so the whole outline is checked here against
      // the bin and against everything placed so far. If the place beside fails, the loop goes on
      // to the new row.
      if (!liesWithin(getPolygonBounds(outline), bin, BIN_TOLERANCE) || overlaps(toPath(outline, scale), taken))
        continue;
      placements.push({ ...offset, id, rotation });
      outlines.push(outline);
      addCopy(taken, outline, padding / 2, scale);
      row = continued(row, outline);
      break;
    }
  }
  return { placements, outlines };
}
