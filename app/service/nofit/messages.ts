import type { NfpPair, NoFitAnswer } from '../../shared/geometry/nofit.ts';
import type { Polygon, PolygonRecord } from '../../shared/geometry/polygon.ts';
import type { EngineStats } from './engineStats.ts';
import { type PackedPolygons, packPolygons, unpackPolygons } from './packedPolygons.ts';

/** What travels between the no-fit service and the thread that runs its batches. */

export interface BatchRequest {
  pairs: PackedPairs;
  nfpBatchSize: number;
  maxParallelProcesses: number;
  nfpEngine: string;
}

export type BatchMessage =
  | { ready: true }
  | { progress: true; current: number; total: number; nativeCount: number; clipperCount: number }
  | { success: true; results: BatchAnswers[]; duration: number; stats: BatchStats }
  | { success: false; error: { message: string; stack?: string } };

/** The answers to the pairs of one batch; a batch that failed altogether has none. */
export interface BatchAnswers {
  startIndex: number;
  answers: PackedAnswers;
}

export interface BatchStats {
  totalPairs: number;
  /** Pairs with a result, an empty one included. */
  successCount: number;
  nativeCount: number;
  clipperCount: number;
  engineStats: EngineStats;
}

/** Pairs share their outlines: each is sent once, and a pair names its two by index; −1 where it has none. */
export interface PackedPairs {
  outlines: PackedPolygons;
  pairs: { A: number; B: number; rest: Record<string, unknown> }[];
}

export function packPairs(pairs: readonly NfpPair[]): PackedPairs {
  const indices = new Map<NfpPair['A'], number>();
  const indexOf = (polygon: NfpPair['A'] | null | undefined): number => {
    if (!Array.isArray(polygon) && !Array.isArray(polygon?.points)) return -1;
    let index = indices.get(polygon);
    if (index === undefined) indices.set(polygon, (index = indices.size));
    return index;
  };
  const packed = pairs.map((pair) => {
    const { A, B, ...rest } = pair ?? {};
    return { A: indexOf(A), B: indexOf(B), rest };
  });
  return { outlines: packPolygons([...indices.keys()]), pairs: packed };
}

/** All rings one after another, and for each pair the number of its own; −1 for a pair without a result. */
export interface PackedAnswers {
  rings: PackedPolygons;
  sizes: Int32Array;
}

export function packAnswers(answers: readonly NoFitAnswer[]): PackedAnswers {
  return {
    rings: packPolygons(answers.flatMap((answer) => answer ?? [])),
    sizes: Int32Array.from(answers, (answer) => answer?.length ?? -1),
  };
}

export function unpackAnswers({ rings, sizes }: PackedAnswers): NoFitAnswer[] {
  const all: (Polygon | PolygonRecord)[] = unpackPolygons(rings);
  let at = 0;
  return Array.from(sizes, (size) => (size < 0 ? null : all.slice(at, (at += size))));
}
