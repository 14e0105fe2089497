import { rm } from 'node:fs/promises';
import { fileExists, readText } from '../base/files.ts';
import { jobFiles, queuedJobIds } from '../hotfolder/jobFolders.ts';
import { takesCutLineFromPdf } from './cutLineMarks.ts';
import { escaped } from './placementSvg.ts';

/**
 * The waiting parts that were measured by their picture, since none of the names that the shop gave then was found in
 * them. Under the names of today they may have a cut line.
 */
export async function measuredUnderOtherNames(workPath: string, layer: string): Promise<string[]> {
  const byPicture = ' data-names=""';
  const found: string[] = [];
  for (const jobId of await queuedJobIds(workPath)) {
    const { svg, flattened } = jobFiles(workPath, jobId);
    if (!(await fileExists(flattened))) continue;
    const drawing = (await readText(svg).catch(() => null)) ?? '';
    if (drawing.includes(byPicture) && !drawing.includes(`${byPicture} data-sought="${escaped(layer)}"`)) {
      found.push(jobId);
    }
  }
  return found;
}

/** Has them measured by the next run. */
export async function forgetOutlines(workPath: string, jobIds: readonly string[]): Promise<void> {
  for (const jobId of jobIds) {
    const { svg, flattened } = jobFiles(workPath, jobId);
    await rm(flattened, { force: true }); // First: a part without it is measured, whatever else is there.
    await rm(svg, { force: true });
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
