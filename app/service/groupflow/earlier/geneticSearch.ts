/*
 * Runs a genetic search over a group's paths and returns its best result, logging progress on the
 * way. Sizes and rates come from the caller or the defaults, the rotations from the global config,
 * and the scale from the job's placement algorithm.
 */
import type { BinPolygon } from '../../../shared/geometry/polygon.ts';
import { config } from '../../../shared/mediator/Config.ts';
import type { PlacementJob } from '../../nesting/records.ts';
import { GeneticAlgorithm, type GeneticSettings } from '../../placement/earlier/genetic/GeneticAlgorithm.ts';
import type { PlacementPath } from '../../placement/records.ts';

type SearchSettings = Partial<Pick<GeneticSettings, 'populationSize' | 'generations' | 'mutationRate' | 'spacing'>>;

/** Searches for the order and the turns in which a group's copies fit the bin. Its threads end with it. */
export async function runGAPlacement(
  { logger, placementAlgorithm }: Pick<PlacementJob, 'logger' | 'placementAlgorithm'>,
  paths: readonly PlacementPath[],
  bin: BinPolygon,
  { populationSize = 10, generations = 15, mutationRate = 0.1, spacing = 2 }: SearchSettings = {},
) {
  const { clipperScale } = placementAlgorithm.config;
  const { rotations } = config.nestOptions;
  const search = new GeneticAlgorithm({ populationSize, generations, mutationRate, spacing, rotations, clipperScale });
  try {
    // The spacing serves twice, as a setting of the search and as the padding of this run.
    const result = await search.run(paths, bin, {
      padding: spacing,
      onProgress: ({ generation, totalGenerations, bestPlaced, totalParts, bestFitness }) => {
        // Only generations divisible by five are logged.
        if (generation % 5 !== 0) return;
        const state = `${bestPlaced}/${totalParts} placed, fitness ${bestFitness.toFixed(4)}`;
        logger.log(`Generation ${generation}/${totalGenerations}: ${state}`);
      },
    });
    logger.log(`Genetic search: ${result.placements[0]!.length} placed, fitness ${result.fitness.toFixed(4)}`);
    return result;
  } finally {
    // Runs after a failure too, and is awaited, so the caller goes on only when the search has
    // shut down.
    await search.terminate();
  }
}
