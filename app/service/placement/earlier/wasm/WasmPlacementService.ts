import { messageOf } from '../../../../shared/errors.ts';
import type { Point, Polygon } from '../../../../shared/geometry/polygon.ts';
import { createLogger } from '../../../base/ServiceLogger.ts';
import { type NfpCache, readNfpKey } from '../../nfpCache.ts';
import type { PartPlacement } from '../../records.ts';
import { type PlacementAnswer, parsePlacementResult } from './placementResult.ts';
import { WasmNesting, type WasmPackerConfig } from './WasmNesting.ts';
import { wasmNestingPool } from './WasmNestingPool.ts';

type Outline = Polygon | { polygon: Polygon };

export interface WasmPlacementResult {
  /** Parts are named by their place in the list that the module got: parts left out before shift it. */
  placements: PartPlacement[];
  fitness: number;
  bounds: PlacementAnswer['bounds'];
  placed: number;
  unplaced: number;
}

const log = createLogger('WasmPlacementService');

/** Points of all outlines: a nesting in one go takes four times as long for twice as many. */
const MAX_WASM_VERTICES = 500;
const CHUNK_SIZE = 100;

/** Places parts by the packing module, one nesting at a time. */
export class WasmPlacementService {
  #wasm: WasmNesting | undefined;

  async init(): Promise<void> {
    await this.#loaded();
  }

  /** With no-fit polygons that are known already. */
  placePaths(parts: readonly Outline[], bin: Outline, nfpCache: NfpCache, config: Partial<WasmPackerConfig> = {}) {
    return this.#run('[WASM] Placement', config, (wasm, settings) => {
      wasm.init(settings, [...parts, bin].map(toFloats));
      const noFits = nfpCacheToArrayBuffers(nfpCache).map((entry) => new Float32Array(entry));
      return wasm.getPlacementResult([wasm.getPlacementData(noFits)]);
    });
  }

  /** For small jobs: everything in one go. */
  async nestFull(parts: readonly Outline[], bin: Outline, config: Partial<WasmPackerConfig> = {}) {
    const points = [...parts, bin].reduce((sum, outline) => sum + (pointsOf(outline)?.length ?? 0), 0);
    if (points > MAX_WASM_VERTICES) {
      const limit = `${points} > ${MAX_WASM_VERTICES}`;
      throw new Error(`Too many vertices for WASM (${limit}). Use the no-fit module instead.`);
    }
    return this.#run('[WASM] Full nesting', config, (wasm, settings) => {
      wasm.init(settings, checked(parts, bin));
      return wasm.nest();
    });
  }

  /** The no-fit polygons are computed in threads. */
  nestFullParallel(parts: readonly Outline[], bin: Outline, config: Partial<WasmPackerConfig> = {}) {
    return this.#run('[WASM-Parallel] Nesting', config, async (wasm, settings) => {
      wasm.init(settings, checked(parts, bin));
      const chunks = wasm.getPairs(CHUNK_SIZE);
      if (chunks.length === 0) return wasm.nest();
      return wasm.getPlacementResult([wasm.getPlacementData(await wasmNestingPool.calculateParallel(chunks))]);
    });
  }

  /** Ends what a failed nesting has left in the module. */
  cleanup(): void {
    try {
      this.#wasm?.stop();
    } catch {
      // The next nesting starts afresh in any case.
    }
  }

  terminatePool(): Promise<void> {
    return wasmNestingPool.terminate();
  }

  async #loaded(): Promise<WasmNesting> {
    try {
      this.#wasm ??= await WasmNesting.load();
      return this.#wasm;
    } catch (error) {
      log.error(`Failed to initialize WASM: ${messageOf(error)}`);
      throw error;
    }
  }

  async #run(
    name: string,
    config: Partial<WasmPackerConfig>,
    nest: (wasm: WasmNesting, settings: WasmPackerConfig) => Uint8Array | Promise<Uint8Array>,
  ): Promise<WasmPlacementResult> {
    const started = performance.now();
    const settings = withDefaults(config);
    try {
      const wasm = await this.#loaded();
      const answer = parsePlacementResult(await nest(wasm, settings), settings.rotations);
      wasm.stop();
      const { placements, fitness, bounds, placedCount: placed, totalCount } = answer;
      log.log(`${name}: ${placed}/${totalCount} placed in ${(performance.now() - started).toFixed(2)} ms`);
      return { placements, fitness, bounds, placed, unplaced: totalCount - placed };
    } catch (error) {
      log.error(`${name} failed: ${messageOf(error)}`);
      throw error;
    }
  }
}

/** Of the known settings, 0 is a value for the spacing alone. */
function withDefaults(config: Partial<WasmPackerConfig>): WasmPackerConfig {
  return {
    curveTolerance: config.curveTolerance || 1,
    spacing: Math.round(config.spacing ?? 0),
    rotations: config.rotations || 4,
    populationSize: config.populationSize || 10,
    mutationRate: config.mutationRate || 10,
    useHoles: config.useHoles ?? false,
  };
}

function pointsOf(outline: Outline): Polygon | undefined {
  return Array.isArray(outline) ? outline : outline.polygon;
}

function toFloats(outline: Outline): Float32Array {
  return floatsOf(pointsOf(outline) ?? []);
}

function floatsOf(points: readonly Point[]): Float32Array {
  return Float32Array.from(points.flatMap(({ x, y }) => [x, y]));
}

/** Parts that are no polygons are left out, which moves all later ones up in the module's numbering. */
function checked(parts: readonly Outline[], bin: Outline): Float32Array[] {
  const valid = parts.filter((part, index) => {
    const points = pointsOf(part) ?? [];
    const areNumbers = points.every(({ x, y }) => Number.isFinite(x) && Number.isFinite(y));
    if (points.length < 3) log.warn(`[WASM] Invalid polygon ${index}: ${points.length} points`);
    else if (!areNumbers) log.warn(`[WASM] Polygon ${index} has invalid coordinates`);
    return points.length >= 3 && areNumbers;
  });
  const corners = pointsOf(bin)?.length ?? 0;
  if (corners < 3) throw new Error(`Invalid bin polygon: ${corners} points`);
  return [...valid, bin].map(toFloats);
}

/** Each no-fit polygon as the module reads it: the two parts in one word, the size in bytes, then the points. */
export function nfpCacheToArrayBuffers(nfpCache: NfpCache): ArrayBuffer[] {
  const entries: ArrayBuffer[] = [];
  for (const [text, rings] of nfpCache) {
    const key = readNfpKey(text);
    if (!rings?.length || !key) continue;
    const points = floatsOf(rings.flat());
    const entry = new ArrayBuffer(8 + points.byteLength);
    new Uint32Array(entry, 0, 2).set([((key.A & 0xffff) << 16) | (key.B & 0xffff), points.byteLength]);
    new Float32Array(entry, 8).set(points);
    entries.push(entry);
  }
  return entries;
}

/** The one of this process. */
export const wasmPlacementService = new WasmPlacementService();
