/*
 * Keeps, for each kind of part, the region of offsets at which another copy may stand. The
 * constructor groups the paths into kinds and files the given no-fit polygons by pair of kinds.
 * `freeCorners` starts from the positions inside the bin and takes away a grown no-fit region for
 * each part reported through `place`. It works lazily: a kind catches up with newly placed parts
 * only when it is asked for, and barriers are kept per pair so that further copies reuse them.
 */
import { Barrier } from './barrier.ts';
import { Corners } from './corners.ts';
import { grownRings } from './grow.ts';
import { innerFitRings, noFitRings, type Outline, outlineOf, ringsWithout } from './nofit.ts';
import { ringOf } from './polygons.ts';
import { type Box, boxOf, doubleArea, moved, type Ring, reversed } from './ring.ts';
import type { SheetPath, SheetRequest } from './sheet.ts';
import type { Polygon } from './types.ts';

/** Polygons from the caches were rounded to a millionth; parts must not overlap for all that. */
const MARGIN = 2e-6;

/** All copies of one part in one rotation. */
interface Kind {
  /**
   * Position in `kinds`, from which `pair` makes its number.
   */
  index: number;
  key: string;
  /**
   * Where the caller drew it, unmoved. Its first two values are the first point, to which given
   * polygons refer.
   */
  ring: Ring;
  box: Box;
  outline?: Outline;
  /** Null when the part does not fit into the bin at all, or no longer. */
  corners?: Corners | null;
  /** How many of the placed parts `corners` takes into account. */
  seen: number;
}

/** Knows for every kind of part on a sheet where its next copy can go. */
export class SheetKinds {
  private readonly kinds: Kind[] = [];
  private readonly kindOfId = new Map<number, Kind>();
  /**
   * By `pair(fixed, moving)`. `mirrored` means that the rings were given for the opposite order.
   */
  private readonly given = new Map<number, { rings: Polygon[]; mirrored: boolean }>();
  /**
   * Null is a result too: this pair has no barrier. Only a missing entry is computed.
   */
  private readonly barriers = new Map<number, Barrier | null>();
  /**
   * May only grow at its end, since `seen` of each kind counts into it.
   */
  private readonly placed: { kind: Kind; x: number; y: number }[] = [];
  private readonly distance: number;

  constructor(private readonly request: SheetRequest) {
    this.distance = request.config.spacing + MARGIN;
    // Has to come before the cache is read: `pair` multiplies by the number of kinds, so a kind
    // added later would change the numbers already used as keys.
    this.sortPaths();
    for (const { A, B, nfp } of request.nfpCache) {
      const a = this.kindOfId.get(A);
      const b = this.kindOfId.get(B);
      if (!a || !b) continue;
      this.given.set(this.pair(a, b), { rings: nfp, mirrored: false });
      const turned = this.pair(b, a);
      // A polygon given for exactly this order wins over a mirrored one, whichever comes first in
      // the cache.
      if (!this.given.has(turned)) this.given.set(turned, { rings: nfp, mirrored: true });
    }
  }

  private sortPaths(): void {
    const bySource = new Map<string, Kind>();
    for (const { polygon, id, rotation, source } of this.request.paths) {
      const key = `${source} ${rotation}`;
      let kind = bySource.get(key);
      if (!kind) {
        const ring = ringOf(polygon);
        kind = { index: this.kinds.length, key, ring, box: boxOf(ring), seen: 0 };
        bySource.set(key, kind);
        this.kinds.push(kind);
      }
      this.kindOfId.set(id, kind);
    }
  }

  private pair(a: Kind, b: Kind): number {
    // Unique because `b.index` is below the number of kinds: with 12 kinds, 2 and 5 give 29, while
    // 5 and 2 give 62.
    return a.index * this.kinds.length + b.index;
  }

  of(path: SheetPath): Kind {
    return this.kindOfId.get(path.id)!;
  }

  place(kind: Kind, x: number, y: number): void {
    this.placed.push({ kind, x, y });
  }

  /** The corners of the region that is free for the next copy, as offsets of its polygon. */
  freeCorners(kind: Kind): Corners | null {
    // Undefined means not yet asked for; null means that no position in the bin was found, and is
    // not tried again.
    if (kind.corners === undefined) {
      const room = this.innerFit(kind);
      kind.corners = room.length ? new Corners(new Barrier(room)) : null;
    }
    if (kind.corners) {
      // With `seen` at 3 and five parts placed, only the parts at 3 and 4 are taken away; the
      // earlier ones are already accounted for.
      for (; kind.seen < this.placed.length; kind.seen++) {
        const { kind: fixed, x, y } = this.placed[kind.seen]!;
        const barrier = this.noFit(fixed, kind);
        if (barrier) kind.corners.takeAway({ barrier, x, y });
      }
    }
    return kind.corners;
  }

  private noFit(fixed: Kind, moving: Kind): Barrier | null {
    const pair = this.pair(fixed, moving);
    let barrier = this.barriers.get(pair);
    if (barrier === undefined) {
      const rings = this.givenNoFit(fixed, moving) ?? noFitRings(outlineOfKind(fixed), outlineOfKind(moving));
      const grown = grownRings(rings, this.distance, 'miter');
      barrier = grown.length ? new Barrier(grown) : null;
      this.barriers.set(pair, barrier);
    }
    return barrier;
  }

  private givenNoFit(fixed: Kind, moving: Kind): Ring[] | null {
    const given = this.given.get(this.pair(fixed, moving));
    if (!given?.rings.length) return null;
    if (!given.mirrored) return ringsOf(given.rings, moving);
    // The rings say where `fixed` may not stand relative to `moving`. If that is (4, -1), then
    // `moving` may not stand at (-4, 1) relative to `fixed`. Negating both coordinates is a half
    // turn, so outer rings and holes keep their direction.
    return ringsOf(given.rings, fixed).map((ring) => ring.map((value) => -value));
  }

  private innerFit(kind: Kind): Ring[] {
    const { binPolygon, binChildren, ifpCache } = this.request;
    const given = ifpCache.find(({ source, rotation }) => `${source} ${rotation}` === kind.key);
    const outline = outlineOfKind(kind);
    const fits = given ? ringsOf(given.ifp, kind) : innerFitRings(outlineOf(ringOf(binPolygon)), outline);
    // Barred areas do not move, so they are taken out once here rather than with the placed parts.
    const barred = binChildren.flatMap((child) => {
      const rings = noFitRings(outlineOf(ringOf(child)), outline);
      return grownRings(rings, this.distance, 'miter');
    });
    return ringsWithout(fits, barred);
  }
}

function outlineOfKind(kind: Kind): Outline {
  kind.outline ??= outlineOf(kind.ring);
  return kind.outline;
}

/** Polygons that hold positions of the kind's first point, as rings of offsets. */
function ringsOf(polygons: Polygon[], { ring: [x, y] }: Kind): Ring[] {
  const rings: Ring[] = [];
  for (const polygon of polygons) {
    if (polygon.length < 3) continue;
    rings.push(facing(ringOf(polygon), 1));
    for (const hole of polygon.children ?? []) if (hole.length >= 3) rings.push(facing(ringOf(hole), -1));
  }
  // A first point drawn at (3, 4) that may be put at (10, 10) means an offset of (7, 6).
  return rings.map((ring) => moved(ring, -x!, -y!));
}

function facing(ring: Ring, sign: number): Ring {
  // Outer rings get positive area and holes negative, however the caller drew them.
  return doubleArea(ring) * sign < 0 ? reversed(ring) : ring;
}
