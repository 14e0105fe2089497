import { fileExists } from '../../node/files.ts';
import { jobFiles, queuedJobIds } from './jobFolders.ts';
import type { Thumbnail } from './ThumbnailVerdicts.ts';

/** PDFs that have neither a thumbnail nor a marker that says why not. */
export async function missingThumbnails(workPath: string, isPending: (jobId: string) => boolean): Promise<Thumbnail[]> {
  const missing: Thumbnail[] = [];
  for (const jobId of await queuedJobIds(workPath)) {
    // Asked first: a part that is drawn while a long list is read would be drawn twice.
    if (isPending(jobId)) continue;
    const { original, thumb, thumbFailure, ended } = jobFiles(workPath, jobId);
    const needless = [thumb, thumbFailure, ended].map(fileExists);
    if ((await Promise.all(needless)).includes(true) || !(await fileExists(original))) continue;
    missing.push({ jobId, pdfPath: original, outputPath: thumb });
  }
  return missing;
}
