import type { PlacementPath } from '../placement/records.ts';
import type { Remnant } from './Remnant.ts';
import { RemnantFill } from './RemnantFill.ts';

/**
 * Places copies of one part; answers those left over. Copies that close up to the ones before them can spoil room for
 * others. So when some are left over, all are placed once more where they are found, and the fuller remnant is kept.
 */
export async function fillRemnant(
  remnant: Remnant,
  paths: readonly PlacementPath[],
  rotationsOf: (path: PlacementPath) => number[],
): Promise<PlacementPath[]> {
  const { placed, logger } = remnant;
  const closedUp = new RemnantFill(remnant, paths, rotationsOf, true);
  await closedUp.run();
  if (closedUp.unplaced.length === 0 || placed.length < 2) return closedUp.unplaced;

  const before = placed.splice(0);
  const asFound = new RemnantFill(remnant, paths, rotationsOf, false);
  await asFound.run();
  logger.fileOnly(`${before.length} copies fit when closed up, ${placed.length} where they are found`);
  if (placed.length > before.length) return asFound.unplaced;
  placed.splice(0, placed.length, ...before);
  return closedUp.unplaced;
}
