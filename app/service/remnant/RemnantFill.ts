/*
 * Runs a greedy fill: a search proposes a position for each copy, the copy is stood there, tested
 * against the bin and pushed onto the remnant's own list. The bounds of the cluster and the
 * previous copy steer the next search, so both must follow each addition. Two counters bound the
 * work, one for fruitless searches of the whole remnant and one for restarts. An instance serves a
 * single run, as nothing sets its state back at the start. The outcome is complete only when run()
 * has ended: placed copies in the remnant, the others in `unplaced`.
 */
import type { Position } from '../../lib/node-nofit/index.ts';
import { getPolygonBounds } from '../../shared/geometry/polygon.ts';
import type { PlacementPath } from '../placement/records.ts';
import { type Extent, keptTogether } from './clusterReposition.ts';
import { pointInPolygon } from './gapChecks.ts';
import { type PlacedCopy, standing } from './PlacedCopy.ts';
import type { Remnant } from './Remnant.ts';
import { corrected, positionNearPlaced } from './rowCorrections.ts';
import { allowed, fullBinScanFallback, topmostPosition } from './scans.ts';

/** Searches of the whole remnant that find nothing, one after the other, before it counts as full. */
const MAX_FULLSCAN_FALLBACKS = 2;
/** A restart can end where the one before it ended, and would then go on for ever. */
const MAX_RESTARTS = 4;

/**
 * The start for growing bounds: Math.min(Infinity, 12) is 12, so the first copy added sets all
 * four sides.
 */
const nowhere: Extent = { minX: Infinity, maxX: -Infinity, minY: Infinity, maxY: -Infinity };

/**
 * Places the copies of one part one by one, each next to the one before. When a copy ends up outside the remnant, all
 * begin again further down; whichever placement held more copies is kept.
 */
export class RemnantFill {
  /**
   * Restarts and a rollback put a new array here, so a reference taken before run() has ended can
   * go stale.
   */
  unplaced: PlacementPath[] = [];
  #cluster = nowhere;
  #previous: PlacedCopy | null = null;
  #startY: number;
  /** Reset only when such a search places a copy. */
  #failedFullScans = 0;
  #restarts = 0;
  /**
   * The fullest placement that a restart has cleared so far; null as long as there was no restart.
   */
  #snapshot: PlacedCopy[] | null = null;

  constructor(
    private readonly remnant: Remnant,
    private readonly paths: readonly PlacementPath[],
    private readonly rotationsOf: (path: PlacementPath) => number[],
    /** Whether a copy is moved against those before it, or stays where it is found. */
    private readonly closesUp: boolean,
  ) {
    this.#startY = remnant.binBounds.minY;
  }

  async run(): Promise<void> {
    const { paths, remnant } = this;
    for (let index = 0; index < paths.length; index++) {
      await remnant.pause();
      // If nothing fits, copies 0 and 1 fail one by one, and at index 2 this check hands over the
      // rest without another search.
      if (this.#failedFullScans >= MAX_FULLSCAN_FALLBACKS) {
        const limit = `fallback limit ${MAX_FULLSCAN_FALLBACKS} reached`;
        this.#giveUpFrom(index, limit);
        break;
      }
      const path = paths[index]!;
      const found = index === 0 ? this.#firstPosition(path) : this.#nextPosition(path);
      if (!found.valid) {
        this.#placeAnywhere(path, index + 1);
        continue;
      }
      const position = allowed(remnant, found, this.rotationsOf(path), path.id);
      const copy = standing(path, position.rotation, position);
      if (remnant.isInsideBin(copy.outline)) {
        // #besideOthers is evaluated before #add, so the cluster it gets does not yet hold this
        // copy. The first copy has nothing to close up to and stays where it is.
        this.#add(this.#previous && this.closesUp ? this.#besideOthers(copy, this.#previous) : copy);
        continue;
      }
      this.#reportOutside(copy);
      const room = fullBinScanFallback(remnant, path, this.rotationsOf(path));
      if (!room) {
        this.#giveUp(
          path,
          `Full bin scan fallback FAILED (outside bin path): skipping part ${index + 1} and continuing`,
        );
      } else if (this.#restarts === MAX_RESTARTS) {
        // The current copy is among those given up; the ones placed since the last restart stay.
        this.#giveUpFrom(index, `restart limit ${MAX_RESTARTS} reached`);
        break;
      } else {
        this.#restartFrom(room.y);
        // The loop's increment turns this into 0, so the first copy is placed anew.
        index = -1;
      }
    }
    this.#keepTheBetter();
  }

  #firstPosition(path: PlacementPath): Position {
    return topmostPosition(this.remnant, path, this.rotationsOf(path), { startY: this.#startY });
  }

  #nextPosition(path: PlacementPath): Position {
    const { width, height } = getPolygonBounds(path.polygon);
    const { minY: placedMinY, maxY: placedMaxY } = this.#cluster;
    const next = { path, rotations: this.rotationsOf(path), width, height, placedMinY, placedMaxY };
    const previous = this.#previous;
    // Past index 0 this means that every copy before was given up; the cluster is then still
    // `nowhere`.
    if (!previous) {
      const none = { minY: this.remnant.binBounds.minY, maxX: 0 };
      return positionNearPlaced(this.remnant, { ...next, previousRotation: -1 }, none);
    }
    const follower = { ...next, previousRotation: previous.rotation, previous: previous.bounds };
    const found = positionNearPlaced(this.remnant, follower, previous.bounds);
    return found.valid && this.closesUp ? corrected(this.remnant, follower, found) : found;
  }

  #besideOthers(copy: PlacedCopy, previous: PlacedCopy): PlacedCopy {
    const rotations = this.rotationsOf(copy.path);
    return keptTogether(this.remnant, { copy, rotations, cluster: this.#cluster, previousY: previous.bounds.minY });
  }

  /**
   * A copy placed here stays where the scan found it, even if `closesUp` is set.
   */
  #placeAnywhere(path: PlacementPath, partNumber: number): void {
    const { remnant } = this;
    const room = fullBinScanFallback(remnant, path, this.rotationsOf(path));
    if (!room) {
      this.#giveUp(path, `Full bin scan fallback FAILED: skipping part ${partNumber} and continuing`);
      return;
    }
    const copy = standing(path, room.rotation, room);
    if (!remnant.isInsideBin(copy.outline)) {
      this.#giveUp(path, `  ✗ Fallback position outside remnant boundary: skipping part ${partNumber}`);
      return;
    }
    this.#add(copy);
    this.#failedFullScans = 0;
  }

  #add(copy: PlacedCopy): void {
    const { minX, maxX, minY, maxY } = this.#cluster;
    const { bounds } = copy;
    this.remnant.placed.push(copy);
    this.#cluster = {
      minX: Math.min(minX, bounds.minX),
      maxX: Math.max(maxX, bounds.maxX),
      minY: Math.min(minY, bounds.minY),
      maxY: Math.max(maxY, bounds.maxY),
    };
    this.#previous = copy;
  }

  /**
   * Gives up one copy only; the loop goes on with the next until the count reaches its limit.
   */
  #giveUp(path: PlacementPath, reason: string): void {
    this.remnant.logger.warn(reason);
    this.unplaced.push(path);
    this.#failedFullScans++;
  }

  #giveUpFrom(index: number, reason: string): void {
    const rest = this.paths.slice(index);
    this.remnant.logger.warn(`Remnant full (${reason}): skipping remaining ${rest.length} parts as unplaced`);
    this.unplaced.push(...rest);
  }

  #reportOutside({ outline, bounds }: PlacedCopy): void {
    const { logger, binPolygon } = this.remnant;
    const text = (x: number, y: number) => `(${x.toFixed(2)}, ${y.toFixed(2)})`;
    logger.warn(`OUTSIDE REMNANT at ${text(bounds.minX, bounds.minY)}, skipping`);
    for (const point of outline) {
      if (!pointInPolygon(point, binPolygon)) logger.warn(`Point outside: ${text(point.x, point.y)}`);
    }
  }

  #restartFrom(y: number): void {
    const { placed } = this.remnant;
    // Copied, because the next statement empties the array itself. On a tie the earlier snapshot
    // stays.
    if (!this.#snapshot || placed.length > this.#snapshot.length) this.#snapshot = [...placed];
    placed.length = 0;
    this.unplaced = [];
    this.#cluster = nowhere;
    this.#previous = null;
    this.#startY = y;
    // Two restarts without a copy placed by a full scan in between bring this to 2, and the run
    // that follows gives up at its first check, well before the restart limit.
    this.#failedFullScans++;
    this.#restarts++;
  }

  #keepTheBetter(): void {
    const { placed, logger } = this.remnant;
    const before = this.#snapshot;
    if (!before || before.length <= placed.length) return;
    const counts = `${placed.length} < ${before.length} placed`;
    logger.warn(`Rollback restart ended worse (${counts}) — restoring pre-rollback placements`);
    // Changed in place, because the array belongs to the remnant and is shared with the other
    // steps.
    placed.splice(0, placed.length, ...before);
    const ids = new Set(before.map(({ id }) => id));
    // The list described the last run, not the restored one. With 5 of 8 copies restored it
    // becomes the other 3, provided that ids are unique among the paths.
    this.unplaced = this.paths.filter(({ id }) => !ids.has(id));
  }
}
