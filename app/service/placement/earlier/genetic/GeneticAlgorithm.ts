import { CLIPPER_SCALE } from '../../../../shared/geometry/path.ts';
import { type BinPolygon, getPolygonBounds } from '../../../../shared/geometry/polygon.ts';
import { createLogger } from '../../../base/ServiceLogger.ts';
import type { PartPlacement } from '../../records.ts';
import type { GeneticPart, Individual, Score } from './GAWorker.worker.ts';
import { gaWorkerPool } from './GAWorkerPool.ts';

const log = createLogger('GeneticAlgorithm');

/** All parts are placed, and no order can save much more. */
const GOOD_ENOUGH = 1.1;

const defaults = {
  populationSize: 10,
  generations: 20,
  /** The chance that two parts of a child change places, and that a place gets another turn. */
  mutationRate: 0.1,
  /** So many of the best live on unchanged. */
  eliteCount: 2,
  /** So many compete to become a parent. */
  tournamentSize: 3,
  clipperScale: CLIPPER_SCALE,
  /** The gap between parts, in their units. */
  spacing: 2,
  /** The turns that a part may get, in degrees. */
  rotations: [0, 90, 180, 270],
};

export type GeneticSettings = typeof defaults;

export interface GeneticProgress {
  /** From 1 on. */
  generation: number;
  totalGenerations: number;
  bestFitness: number;
  bestPlaced: number;
  totalParts: number;
}

export interface GeneticResult<Part> extends Individual {
  placements: PartPlacement[][];
  fitness: number;
  unplaced: Part[];
  /** From 0: the one that found it. */
  generation: number;
}

interface SearchOptions {
  padding?: number;
  onProgress?(progress: GeneticProgress): void;
}

/** Searches for the order and the turns in which parts, laid in rows, all fit a bin. Only the bin's box counts. */
export class GeneticAlgorithm {
  readonly #settings: GeneticSettings;

  constructor(settings: Partial<GeneticSettings> = {}) {
    this.#settings = { ...defaults, ...settings, rotations: settings.rotations ?? defaults.rotations };
  }

  async run<Part extends GeneticPart>(
    parts: readonly Part[],
    bin: BinPolygon,
    { padding = this.#settings.spacing, onProgress }: SearchOptions = {},
  ): Promise<GeneticResult<Part>> {
    const { clipperScale, spacing, populationSize, generations, rotations } = this.#settings;
    const started = performance.now();
    log.log(`${populationSize} orders of ${parts.length} parts in ${generations} generations, turned by ${rotations}`);
    await gaWorkerPool.initialize({ clipperScale, spacing });
    const paths = parts.map(({ id, polygon }) => ({ id, polygon }));
    const scene = { paths, binBounds: getPolygonBounds(bin), padding };

    let population = Array.from({ length: populationSize }, () => this.#randomIndividual(parts.length));
    let best: (Score & { generation: number }) | undefined;
    for (let generation = 0; generation < generations; generation++) {
      const ranked = (await gaWorkerPool.evaluatePopulation(population, scene)).sort((a, b) => a.fitness - b.fitness);
      const { fitness, placedCount } = ranked[0]!;
      if (!best || fitness < best.fitness) best = { ...ranked[0]!, generation };
      const counts = `${best.placedCount}/${parts.length} placed`;
      log.log(`Generation ${generation + 1}/${generations}: fitness ${best.fitness.toFixed(4)}, ${counts}`);
      onProgress?.({
        generation: generation + 1,
        totalGenerations: generations,
        bestFitness: best.fitness,
        bestPlaced: best.placedCount,
        totalParts: parts.length,
      });
      if (placedCount === parts.length && fitness < GOOD_ENOUGH) {
        log.log('Early termination: all parts placed with good fitness');
        break;
      }
      population = this.#nextGeneration(ranked);
    }
    log.log(`Search ended after ${(performance.now() - started).toFixed(0)} ms`);

    const { placements, fitness, order, rotations: turns, generation } = best!;
    const placed = new Set(placements.map(({ id }) => id));
    const unplaced = parts.filter(({ id }) => !placed.has(id));
    return { placements: [placements], fitness, unplaced, order, rotations: turns, generation };
  }

  /** Stops the threads, which otherwise wait for the next search. */
  terminate(): Promise<void> {
    return gaWorkerPool.terminate();
  }

  #randomIndividual(length: number): Individual {
    const order = Array.from({ length }, (_, index) => index);
    for (let last = length - 1; last > 0; last--) swap(order, last, below(last + 1));
    return { order, rotations: order.map(() => pick(this.#settings.rotations)) };
  }

  #nextGeneration(ranked: readonly Score[]): Individual[] {
    const { eliteCount, populationSize } = this.#settings;
    const next: Individual[] = ranked.slice(0, eliteCount).map(({ order, rotations }) => ({ order, rotations }));
    while (next.length < populationSize) next.push(this.#mutated(crossed(this.#parent(ranked), this.#parent(ranked))));
    return next;
  }

  #parent(ranked: readonly Score[]): Score {
    const rivals = Array.from({ length: this.#settings.tournamentSize }, () => pick(ranked));
    return rivals.reduce((best, rival) => (rival.fitness < best.fitness ? rival : best));
  }

  #mutated({ order, rotations }: Individual): Individual {
    const { mutationRate, rotations: allowed } = this.#settings;
    if (Math.random() < mutationRate) swap(order, below(order.length), below(order.length));
    return { order, rotations: rotations.map((turn) => (Math.random() < mutationRate ? pick(allowed) : turn)) };
  }
}

/** A stretch of one parent's order, filled up with the rest in the order of the other; turns from either. */
function crossed(one: Individual, other: Individual): Individual {
  const { length } = one.order;
  const start = below(length);
  const kept = one.order.slice(start, start + 1 + below(length - start));
  const rest = other.order.filter((part) => !kept.includes(part));
  const order = [...rest.slice(0, start), ...kept, ...rest.slice(start)];
  return { order, rotations: one.rotations.map((turn, at) => (Math.random() < 0.5 ? turn : other.rotations[at]!)) };
}

function below(count: number): number {
  return Math.floor(Math.random() * count);
}

function pick<Item>(items: readonly Item[]): Item {
  return items[below(items.length)]!;
}

function swap(items: number[], a: number, b: number): void {
  [items[a], items[b]] = [items[b]!, items[a]!];
}
