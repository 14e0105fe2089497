import { intersect, offset, subtract, unite } from '../../app/shared/geometry/clipper.ts';
import { type Path, signedArea, toPath } from '../../app/shared/geometry/path.ts';
import { type Bounds, getPolygonBounds, type Polygon } from '../../app/shared/geometry/polygon.ts';
import { perMM } from '../../app/shared/units.ts';

/** Whole numbers per point. */
const SCALE = 1000;

/** So much of what is printed around a part stays its own: a cut is never exact. */
const BLEED = 1 * perMM * SCALE;

/** Where parts lie closer together, the space between them is divided on so many lines around each. */
const STEPS = 8;

export interface PageOnSheet {
  outline: Polygon;
  /** The four corners of the part's page. */
  page: Polygon;
}

/** Lengths and places as those of the copies. */
export interface SheetSpace {
  /** The sheet without its margin. */
  usable?: Polygon | undefined;
  /** Around the register marks, which a camera looks for. */
  keptClear: readonly Polygon[];
}

/**
 * Where each copy may print. Pages are larger than the parts on them: a white background or a wide bleed would cover
 * the neighbours, hide the register marks and run into the sheet's margin. Beyond its own outline a copy therefore has
 * the bleed that its cut needs, up to the middle of the space to its neighbours, and what nobody else needs. Nothing
 * for a copy whose page may be printed whole.
 */
export function ownAreas(copies: readonly PageOnSheet[], { usable, keptClear }: SheetSpace): (Path[] | undefined)[] {
  const clear = keptClear.map((area) => toPath(area, SCALE));
  const sheet = usable && [toPath(usable, SCALE)];
  const parts = copies.map((copy) => new Part(copy));
  return parts.map((part) => {
    const { page } = part;
    const others = parts.filter((other) => other !== part && meet(other.reach, part.box));
    const free = subtract(sheet ? intersect([page], sheet) : [page], [
      ...others.flatMap((other) => other.grown(STEPS)),
      ...clear,
    ]);
    const wanted = areaOf([page]);
    if (areaOf(free) === wanted) return undefined;
    const bleed = subtract(ownBleed(part, others), clear);
    const own = unite([...free, ...bleed, part.outline]);
    return own.map((path) => path.map((value) => value / SCALE));
  });
}

class Part {
  readonly outline: Path;
  readonly page: Path;
  readonly box: Bounds;
  /** The box around the outline and its bleed. */
  readonly reach: Bounds;
  readonly #grown: Path[][] = [];

  constructor({ outline, page }: PageOnSheet) {
    this.outline = toPath(outline, SCALE);
    this.page = toPath(page, SCALE);
    this.box = getPolygonBounds(page);
    const { minX, minY, maxX, maxY, width, height } = getPolygonBounds(outline);
    const bleed = BLEED / SCALE;
    this.reach = { minX: minX - bleed, minY: minY - bleed, maxX: maxX + bleed, maxY: maxY + bleed, width, height };
  }

  /** The outline with its bleed at the last step, and with the same share of it at each before. */
  grown(step: number): Path[] {
    return (this.#grown[step] ??= offset([this.outline], (BLEED * step) / STEPS));
  }
}

/** What lies nearer to the part than to any other. */
function ownBleed(part: Part, others: readonly Part[]): Path[] {
  const near = others.filter((other) => meet(other.reach, part.reach));
  if (!near.length) return part.grown(STEPS);
  // The others lag one step behind: the areas overlap a little, where a gap would show as a white line.
  return Array.from({ length: STEPS }, (_, step) => {
    const taken = near.flatMap((other) => other.grown(step));
    return subtract(part.grown(step + 1), taken);
  }).flat();
}

function meet(one: Bounds, other: Bounds): boolean {
  return one.minX < other.maxX && other.minX < one.maxX && one.minY < other.maxY && other.minY < one.maxY;
}

const areaOf = (paths: readonly Path[]) => paths.reduce((area, path) => area + signedArea(path), 0);
