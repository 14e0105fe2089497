import type { StickerProductionPdf } from '../../app/shared/engineCommands.ts';
import { getPolygonBounds, type Point } from '../../app/shared/geometry/polygon.ts';
import { toRing } from '../pdf/curves.ts';
import { type CutLine, comparable } from '../pdf/cutLines.ts';
import { STICKER_DIE_LAYER, STICKER_TITLE, USUAL_KISS_NAME } from './cutLineNames.ts';

/** The cuts of stickers. */
export interface CutKinds {
  /** Through the sticker and its backing. */
  die: CutLine[];
  /** Through the sticker alone, so that it can be peeled off. */
  kiss: CutLine[];
}

/** Stands behind the names of lines that were drawn here. */
export const OURS = comparable(STICKER_TITLE);

export const asOurs = (line: CutLine): CutLine => ({ ...line, names: [...line.names, OURS] });

/** Tells by their names what lines of a sheet, or of one part, cut through. */
export function cutKinds(
  lines: readonly CutLine[],
  names: Pick<StickerProductionPdf, 'die_name' | 'kiss_name'>,
): CutKinds {
  const [die, kiss, usualKiss] = [names.die_name, names.kiss_name, USUAL_KISS_NAME].map(comparable);
  const ownLayers = [STICKER_DIE_LAYER, USUAL_KISS_NAME].map(comparable);
  const isKiss = ({ names }: CutLine) => {
    // The shop may have changed the names of its inks since, but the layers of our stickers keep theirs.
    const layer = names.at(-1) === OURS && ownLayers.find((layer) => layer === names.at(-2));
    if (layer) return layer === usualKiss;
    // The ink comes first and tells more than the layers. Shops may use the usual names the other way round.
    const telling = names.find((name) => name === die || name === kiss || name === usualKiss) ?? die;
    return telling !== die;
  };
  return { die: lines.filter((line) => !isKiss(line)), kiss: lines.filter(isKiss) };
}

/** The same for one page of a finished PDF. Where its names speak of no die cut, that is the line around the others. */
export function cutKindsOfPage(lines: readonly CutLine[], names: Parameters<typeof cutKinds>[1]): CutKinds {
  const kinds = cutKinds(lines, names);
  const called = (name: string | undefined) => lines.filter(({ names: [first] }) => first === name);
  const groups = [...new Set(lines.map(({ names: [first] }) => first))].map(called);
  if (kinds.die.length || groups.length < 2) return kinds;
  const [die = [], ...kiss] = groups.toSorted((one, other) => reachOf(other) - reachOf(one));
  return { die, kiss: kiss.flat() };
}

function reachOf(lines: readonly CutLine[]): number {
  const points = lines.flatMap(({ curve }): Point[] => {
    const ring = toRing(curve, 10);
    return Array.from({ length: ring.length / 2 }, (_, at) => ({ x: ring[2 * at]!, y: ring[2 * at + 1]! }));
  });
  const { width, height } = getPolygonBounds(points);
  return width * height;
}
