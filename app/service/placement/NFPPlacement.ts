import { nfpPlacePathsC2 } from '../../lib/node-nofit/index.ts';
import { offset } from '../../shared/geometry/clipper.ts';
import type { NoFit } from '../../shared/geometry/nofit.ts';
import { signedArea, toPath, toPolygon } from '../../shared/geometry/path.ts';
import {
  type BinPolygon,
  type Bounds,
  getPolygonBounds,
  polygonArea,
  rotatePolygon,
  withChildren,
} from '../../shared/geometry/polygon.ts';
import { createLogger } from '../base/ServiceLogger.ts';
import { compactPlacements } from './compaction.ts';
import { isInnerFit, type NfpCache, readNfpKey } from './nfpCache.ts';
import { placeOneByOne, type TurnedPath } from './oneByOne.ts';
import { PlacementBase, type PlacementConfig } from './PlacementBase.ts';
import type { PartPlacement, PlacementPath, PlacementResult } from './records.ts';

const log = createLogger('NFPPlacement');

/** A bin that fills less of its box than this has notches worth filling first. */
const CONCAVE_BELOW = 0.98;

export interface PlacerNfpEntry {
  A: number;
  B: number;
  Arotation: number;
  Brotation: number;
  nfp: NoFit;
}

export interface PlacerIfpEntry {
  source: string;
  rotation: number;
  ifp: NoFit;
}

/** Places parts on one sheet with the help of no-fit polygons computed beforehand. */
export class NFPPlacement extends PlacementBase {
  constructor(config: Partial<PlacementConfig> = {}) {
    super(config);
    this.setLogger(log);
  }

  /** Nothing when there is no bin. What finds no place is `unplaced`; no further sheet is opened. */
  async placePaths(
    paths: readonly PlacementPath[],
    binPolygon: BinPolygon | null | undefined,
    nfpCache: NfpCache,
    { productType }: { productType?: string | null } = {},
  ): Promise<PlacementResult<TurnedPath> | null> {
    if (!binPolygon?.length) {
      this.logger.error('Invalid bin polygon');
      return null;
    }
    const useBinAspectScore = String(productType ?? '').toLowerCase() === 'sticker';
    const bounds = getPolygonBounds(binPolygon);
    this.logger.log(`${bounds.minY > 1 ? 'Remnant' : 'First group'} bin, ${paths.length} parts`);

    const turned = paths.map(turn);
    const concave = fillRatio(binPolygon, bounds) < CONCAVE_BELOW;
    const ordered = concave ? this.#notchFirst(turned, binPolygon, bounds) : sortedByArea(turned, -1);
    const deflated = concave ? this.#deflate(binPolygon) : undefined;
    const bin = deflated ?? binPolygon;

    try {
      // The inner fits in the cache belong to the bin as it was.
      const ifpCache = this._extractIfpCacheForNative(nfpCache, ordered);
      const placed = this.#placeNatively(ordered, bin, nfpCache, deflated ? [] : ifpCache, useBinAspectScore);
      // A part that is just as wide as the bin would never leave the list.
      if (deflated && placed?.placements.length === 0) {
        return this.#placeNatively(ordered, binPolygon, nfpCache, ifpCache, useBinAspectScore) ?? placed;
      }
      if (placed) return placed;
    } catch (error) {
      const { message } = error as Error;
      this.logger.warn(`Native placement failed: ${message}`);
      this.logger.error(`Placing part by part, without compaction, since the native placement failed: ${message}`);
    }
    const wide = bounds.width >= bounds.height;
    const weights = useBinAspectScore && wide ? { width: 1, height: 2 } : { width: 2, height: 1 };
    return placeOneByOne({ paths: ordered, bin, cache: nfpCache, config: this.config, weights, logger: this.logger });
  }

  #placeNatively(
    paths: readonly TurnedPath[],
    bin: BinPolygon,
    nfpCache: NfpCache,
    ifpCache: PlacerIfpEntry[],
    useBinAspectScore: boolean,
  ): PlacementResult<TurnedPath> | undefined {
    this.logger.log(`${ifpCache.length} inner fits passed to the native placer`);
    const answer = nfpPlacePathsC2({
      paths: paths.map(({ polygon, id, rotation, source }) => ({ polygon, id, rotation, source })),
      binPolygon: bin,
      binChildren: bin.children ?? [],
      nfpCache: this._convertNfpCacheForNative(nfpCache),
      ifpCache,
      config: {
        spacing: this.config.spacing || 0,
        maxConsecutiveFailures: 10,
        timeoutMs: 30_000,
        useBinAspectScore,
      },
    });
    const area = Math.abs(polygonArea(bin));
    if (answer?.numPlaced === 0) return { placements: [], fitness: answer.fitness, unplaced: [...paths], area };
    if (!(answer?.numPlaced > 0)) return undefined;

    const placements = answer.placements.map(({ x, y, id, rotation }): PartPlacement => ({ x, y, id, rotation }));
    this.logger.fileOnly('Placed', placements);
    this._compactPlacements(placements, paths, bin);
    this.logger.fileOnly('Compacted', placements);
    const placedIds = new Set(placements.map(({ id }) => id));
    const unplaced = paths.filter(({ id }) => !placedIds.has(id));
    return { placements: [placements], fitness: answer.fitness, unplaced, area };
  }

  /** Pushes the parts up and to the left; the records are changed in place. */
  _compactPlacements(
    placements: PartPlacement[],
    paths: readonly TurnedPath[],
    binPolygon: BinPolygon,
  ): PartPlacement[] {
    return compactPlacements(placements, paths, binPolygon, this);
  }

  /**
   * The cache has an entry for every two copies, and copies of the same two parts share one list. The placer needs each
   * list once; reading all keys would take longer than placing the parts.
   */
  _convertNfpCacheForNative(nfpCache: NfpCache): PlacerNfpEntry[] {
    const entries = new Map<NoFit, PlacerNfpEntry>();
    for (const [text, nfp] of nfpCache) {
      if (!nfp?.length || entries.has(nfp)) continue;
      const key = readNfpKey(text);
      if (!key || key.inside) continue;
      entries.set(nfp, { A: key.A, B: key.B, Arotation: key.Arotation, Brotation: key.Brotation, nfp });
    }
    return [...entries.values()];
  }

  /** One inner fit for each shape and rotation: all its copies share it. */
  _extractIfpCacheForNative(nfpCache: NfpCache, paths: readonly TurnedPath[]): PlacerIfpEntry[] {
    const pathsById = new Map(paths.map((path) => [path.id, path]));
    const entries = new Map<string, PlacerIfpEntry>();
    for (const [text, ifp] of nfpCache) {
      if (!ifp?.length || !isInnerFit(text)) continue;
      const key = readNfpKey(text);
      const path = key?.inside ? pathsById.get(key.B) : undefined;
      if (!path || (key?.Brotation ?? 0) !== path.rotation) continue;
      const { source, rotation } = path;
      const shape = `${source}_${rotation}`;
      if (!entries.has(shape)) entries.set(shape, { source, rotation, ifp });
    }
    return [...entries.values()];
  }

  /** Parts that fit into the notch at the bin's top fill it before the others, the smallest first. */
  #notchFirst(paths: readonly TurnedPath[], bin: BinPolygon, bounds: Bounds): TurnedPath[] {
    const depth = notchDepth(bin, bounds);
    const fits = ({ polygon }: TurnedPath) => getPolygonBounds(polygon).height <= depth;
    const strip = paths.filter(fits);
    const rest = paths.filter((path) => !fits(path));
    this.logger.log(`Concave bin detected: fill ratio ${fillRatio(bin, bounds).toFixed(3)}, notch ${depth.toFixed(2)}`);
    this.logger.log(`${strip.length} parts for the top strip, ${rest.length} others`);
    return [...sortedByArea(strip, 1), ...sortedByArea(rest, -1)];
  }

  /** A concave bin is filled a little inside its outline. */
  #deflate(bin: BinPolygon): BinPolygon | undefined {
    const { clipperScale, spacing } = this.config;
    const distance = Math.min(0.3, Math.max(0.1, 0.25 * (spacing || 0)));
    try {
      const pieces = offset([toPath(bin, clipperScale)], -distance * clipperScale).filter(({ length }) => length >= 6);
      if (pieces.length === 0) return undefined;
      const largest = pieces.reduce((a, b) => (Math.abs(signedArea(b)) > Math.abs(signedArea(a)) ? b : a));
      this.logger.log(`Concave bin deflated by eps=${distance.toFixed(2)}`);
      return withChildren(toPolygon(largest, clipperScale), bin.children);
    } catch (error) {
      this.logger.warn(`The bin could not be deflated: ${(error as Error).message}`);
      return undefined;
    }
  }
}

export function turn({ id, polygon, rotation = 0, source }: PlacementPath): TurnedPath {
  return { id, polygon: rotatePolygon(polygon, rotation), rotation, source: source || String(id) };
}

/** Smallest first with direction 1, largest first with −1; parts of equal area keep their order. */
export function sortedByArea(paths: readonly TurnedPath[], direction: 1 | -1): TurnedPath[] {
  return paths
    .map((path) => ({ path, area: Math.abs(polygonArea(path.polygon)) }))
    .sort((a, b) => direction * (a.area - b.area))
    .map(({ path }) => path);
}

function fillRatio(bin: BinPolygon, { width, height }: Bounds): number {
  const box = width * height;
  return box <= 0.001 ? 1 : Math.abs(polygonArea(bin)) / box;
}

/** How far the deepest corner in the bin's upper half lies below its top. */
function notchDepth(bin: BinPolygon, { minY, maxY }: Bounds): number {
  const middle = (minY + maxY) / 2;
  return Math.max(minY, ...bin.map(({ y }) => y).filter((y) => y < middle)) - minY;
}
