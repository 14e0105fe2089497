import { fileExists, readText, removeWhenFree } from '../../node/files.ts';
import { DEFAULT_KISS_CUT_NAME } from '../../shared/sticker/stickerCutNames.ts';
import { jobFiles, queuedJobIds } from '../hotfolder/jobFolders.ts';
import type { CutLayerNames } from './cutLayers.ts';
import { takesCutLineFromPdf } from './cutLineMarks.ts';
import { escaped } from './placementSvg.ts';

/**
 * The waiting parts that would be measured otherwise under the names of today: by their picture, since none of the names
 * that the shop gave then was found in them, or by a line that it calls a kiss cut now.
 */
export async function measuredUnderOtherNames(workPath: string, names: CutLayerNames): Promise<string[]> {
  const layer = escaped(names.layer);
  const kissNames = names.kiss_name ? [names.kiss_name, DEFAULT_KISS_CUT_NAME] : [];
  const notDie = kissNames.map(escaped).filter((name) => !layer.split(',').includes(name));
  const found: string[] = [];
  for (const jobId of await queuedJobIds(workPath)) {
    const { svg, flattened } = jobFiles(workPath, jobId);
    const drawing = (await fileExists(flattened)) && (await readText(svg).catch(() => null));
    const [, by, sought = ''] = (drawing && / data-names="([^"]*)"(?: data-sought="([^"]*)")?/.exec(drawing)) || [];
    const isNowKiss = by?.split(',').some((name) => notDie.includes(name));
    // Stickers that were made here are known by their layers, whatever their inks are called.
    if (isNowKiss ? await takesCutLineFromPdf(workPath, jobId) : by === '' && sought !== layer) found.push(jobId);
  }
  return found;
}

/** Has them measured by the next run. */
export async function forgetOutlines(workPath: string, jobIds: readonly string[]): Promise<void> {
  for (const jobId of jobIds) {
    const { svg, flattened } = jobFiles(workPath, jobId);
    await removeWhenFree(flattened);
    // A part is measured when it has no outline. One whose outline somebody holds stays as it is.
    if (!(await fileExists(flattened))) await removeWhenFree(svg);
  }
}

/** Whether some part got no outline from its PDF, for whatever reason. */
export async function isAnyUnmeasured(workPath: string): Promise<boolean> {
  for (const jobId of await queuedJobIds(workPath)) {
    const isMeasured = await fileExists(jobFiles(workPath, jobId).flattened);
    if (!isMeasured && (await takesCutLineFromPdf(workPath, jobId))) return true;
  }
  return false;
}
