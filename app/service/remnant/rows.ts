import type { Bounds } from '../../shared/geometry/polygon.ts';
import type { PlacedCopy } from './PlacedCopy.ts';

/** Whether two boxes stand side by side: over half of the lower one's height, their middles no further apart. */
export function inSameRow(a: Bounds, b: Bounds): boolean {
  const overlap = Math.min(a.maxY, b.maxY) - Math.max(a.minY, b.minY);
  const least = 0.5 * Math.min(a.height, b.height);
  return overlap > 0 && overlap >= least && Math.abs(a.minY + a.maxY - b.minY - b.maxY) / 2 <= least;
}

/** The copies next to one in its row, by their middles; one exactly above or below is neither. */
export function rowNeighbours({ bounds }: PlacedCopy, others: readonly PlacedCopy[]) {
  const middle = ({ minX, maxX }: Bounds) => (minX + maxX) / 2;
  let left: PlacedCopy | null = null;
  let right: PlacedCopy | null = null;
  for (const other of others) {
    if (!inSameRow(bounds, other.bounds)) continue;
    const x = middle(other.bounds);
    if (x < middle(bounds) && (!left || x > middle(left.bounds))) left = other;
    if (x > middle(bounds) && (!right || x < middle(right.bounds))) right = other;
  }
  return { left, right };
}

export function extentOf(copies: readonly PlacedCopy[]): Bounds {
  const minX = Math.min(...copies.map(({ bounds }) => bounds.minX));
  const minY = Math.min(...copies.map(({ bounds }) => bounds.minY));
  const maxX = Math.max(...copies.map(({ bounds }) => bounds.maxX));
  const maxY = Math.max(...copies.map(({ bounds }) => bounds.maxY));
  return { minX, minY, maxX, maxY, width: maxX - minX, height: maxY - minY };
}
