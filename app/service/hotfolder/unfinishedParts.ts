import { fileExists } from '../../node/files.ts';
import type { ServiceMediator } from '../base/ServiceMediator.ts';
import { cutLayerNames } from '../svg/cutLayers.ts';
import { takesCutLineFromPdf } from '../svg/cutLineMarks.ts';
import { measuredUnderOtherNames } from '../svg/partsToMeasure.ts';
import { jobFiles, queuedJobIds } from './jobFolders.ts';

/**
 * Whether some PDF lacks its thumbnail or its outline, and nothing says that it can have none; or was measured while
 * cut lines had other names.
 */
export async function hasUnfinishedParts(workPath: string, bus: ServiceMediator): Promise<boolean> {
  for (const jobId of await queuedJobIds(workPath)) {
    const { original, thumb, thumbFailure, flattened } = jobFiles(workPath, jobId);
    if (!(await fileExists(original))) continue;
    if (!(await fileExists(thumb)) && !(await fileExists(thumbFailure))) return true;
    if ((await fileExists(flattened)) || !(await takesCutLineFromPdf(workPath, jobId))) continue;
    const job = await bus.request('DB.GET_JOB_DATA', { job_id: jobId });
    if (job?.verify_status !== 'fail') return true;
  }
  return (await measuredUnderOtherNames(workPath, await cutLayerNames('keyring'))).length > 0;
}
