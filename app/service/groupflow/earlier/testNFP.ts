/*
 * Sends two rectangle questions to the no-fit service and logs the ring count and first three
 * points of each answer. It compares nothing itself: the reader judges the log, or the caller the
 * returned rings.
 */
import type { NoFit } from '../../../shared/geometry/nofit.ts';
import { cornersOf, type Polygon } from '../../../shared/geometry/polygon.ts';
import type { PlacementJob } from '../../nesting/records.ts';
import type { NFPService } from '../../nofit/NFPService.ts';

const rectangle = (maxX: number, maxY: number) => cornersOf({ minX: 0, minY: 0, maxX, maxY });

/** Asks the no-fit service two questions with a known answer, and logs what it says. */
export async function testNFP(
  nfp: Pick<NFPService, 'respondToCalculateNFP'>,
  logger: PlacementJob['logger'],
): Promise<{ ifp: NoFit; nfp: NoFit }> {
  const part = rectangle(10, 15);
  const ask = (name: string, A: Polygon, inside: boolean) => {
    const answer = nfp.respondToCalculateNFP({ A, B: part, inside });
    logger.log(`${name}: ${answer.length} ring(s)`, answer[0]?.slice(0, 3));
    return answer;
  };
  try {
    // By geometry, a 10 by 15 part can shift by 160 by 98 inside 170 by 113, and its no-fit
    // outline around itself measures 20 by 30. If the first question throws, the second is not
    // asked.
    return { ifp: ask('Inner fit', rectangle(170, 113), true), nfp: ask('No-fit', part, false) };
  } catch (error) {
    logger.error('NFP test failed:', error);
    throw error;
  }
}
