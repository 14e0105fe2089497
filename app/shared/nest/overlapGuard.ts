import { intersect, offset } from '../geometry/clipper.ts';
import { type Path, signedArea } from '../geometry/path.ts';

/** Millimetres. */
type Coordinates = [x: number, y: number];

interface GuardedPart<Id> {
  id: Id;
  poly: Coordinates[];
}

interface GuardedPlacement<Id> {
  id: Id;
  x: number;
  y: number;
  /** Degrees about the part's own origin, before it is moved. */
  rotation?: number;
}

interface GuardedNest<Id, Sheet, Placement extends GuardedPlacement<Id>> {
  parts: readonly GuardedPart<Id>[];
  sheet: Sheet;
  runNest(
    parts: GuardedPart<Id>[],
    sheet: Sheet,
    options: { spacing: number; rotations: number[] },
  ): Promise<Placement[]>;
  opt: { spacing: number; rotations?: number[] };
}

type GuardedResult<Id, Placement> =
  { ok: true; placements: Placement[] } | { ok: false; placements: Placement[]; overlaps: [Id, Id][] };

/** Clipping works on hundredths of a millimetre. */
const SCALE = 100;
const AREA_TOL_MM2 = 0.5;
const MAX_RERUN = 2;
/** Millimetres. */
const SPACING_BUMP = 0.2;
const RIGHT_ANGLES = [0, 90, 180, 270];

/**
 * Has parts nested by their outlines shrunk a little, and checks where the true ones then lie. When some overlap, it is
 * tried again with more spacing, and at last with right angles only.
 */
export async function nestWithOverlapGuard<Id, Sheet, Placement extends GuardedPlacement<Id>>({
  parts,
  sheet,
  runNest,
  opt: { spacing, rotations },
}: GuardedNest<Id, Sheet, Placement>): Promise<GuardedResult<Id, Placement>> {
  const shrunk = parts.map(({ id, poly }) => ({ id, poly: inset(poly, Math.max(0.1, 0.6 * spacing)) ?? poly }));
  const allowed = rotations?.length ? rotations : RIGHT_ANGLES;
  for (let run = 0; ; run++) {
    const placements = await runNest(shrunk, sheet, {
      spacing: run === 0 ? spacing : spacing + SPACING_BUMP,
      rotations: [...(run === MAX_RERUN ? RIGHT_ANGLES : allowed)],
    });
    const overlaps = overlapping(placements, parts);
    if (overlaps.length === 0) return { ok: true, placements };
    if (run === MAX_RERUN) return { ok: false, placements, overlaps };
  }
}

/** The largest piece that remains; null when none does. */
function inset(outline: readonly Coordinates[], distance: number): Coordinates[] | null {
  const size = (piece: Path) => Math.abs(signedArea(piece));
  const [largest] = offset([onGrid(outline)], Math.round(-distance * SCALE)).sort((a, b) => size(b) - size(a));
  if (!largest || largest.length < 6) return null;
  return Array.from({ length: largest.length / 2 }, (_, at) => [
    largest[2 * at]! / SCALE,
    largest[2 * at + 1]! / SCALE,
  ]);
}

function overlapping<Id>(placements: readonly GuardedPlacement<Id>[], parts: readonly GuardedPart<Id>[]): [Id, Id][] {
  const placed = placements.map((placement) => {
    return { id: placement.id, path: onGrid(moved(parts.find(({ id }) => id === placement.id)!.poly, placement)) };
  });
  return placed.flatMap((one, index) =>
    placed
      .slice(index + 1)
      .filter((other) => sharedArea(one.path, other.path) > AREA_TOL_MM2)
      .map((other): [Id, Id] => [one.id, other.id]),
  );
}

function moved(outline: readonly Coordinates[], { x: dx, y: dy, rotation = 0 }: GuardedPlacement<unknown>) {
  const angle = (rotation * Math.PI) / 180;
  const cos = Math.cos(angle);
  const sin = Math.sin(angle);
  return outline.map(([x, y]): Coordinates => [x * cos - y * sin + dx, x * sin + y * cos + dy]);
}

function onGrid(outline: readonly Coordinates[]): Path {
  return Float64Array.from(outline.flat(), (value) => Math.round(value * SCALE));
}

function sharedArea(one: Path, other: Path): number {
  return intersect([one], [other]).reduce((sum, piece) => sum + Math.abs(signedArea(piece)), 0) / SCALE ** 2;
}
