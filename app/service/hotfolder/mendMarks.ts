import { rm } from 'node:fs/promises';
import { fileExists, readText } from '../../node/files.ts';
import type { JobRow } from '../../shared/jobs.ts';
import { isPdfFault } from '../../shared/partFaults.ts';
import type { ServiceMediator } from '../base/ServiceMediator.ts';
import { cutLineSource, type Mark, markOfCutLine, markOfSuccess, takesCutLineFromPdf } from '../svg/cutLineMarks.ts';
import { jobFiles, queuedJobIds } from './jobFolders.ts';

/**
 * Mends what the database says of waiting parts after an earlier run of the application: thumbnails that failed for
 * no fault of the file get another try, and cut lines that were drawn just before a crash are put on record.
 */
export async function mendMarks(workPath: string, bus: ServiceMediator): Promise<void> {
  for (const jobId of await queuedJobIds(workPath)) {
    const { svg, thumbFailure } = jobFiles(workPath, jobId);
    const reason = await readText(thumbFailure).catch(() => null);
    const hasThumbnailFailed = isPdfFault(reason);
    if (reason !== null && !hasThumbnailFailed) await rm(thumbFailure, { force: true });

    const job = await bus.request('DB.GET_JOB_DATA', { job_id: jobId });
    if (!job) continue;
    const hasCutLine = (await fileExists(svg)) && (await takesCutLineFromPdf(workPath, jobId));
    const isUnrecorded = hasCutLine && !job.is_svg;
    let mark: Mark | null = null;
    if (isVagueThumbnailFailure(job)) mark = await markOfCutLine(svg);
    else if (isUnrecorded) mark = markOfSuccess(job, await cutLineSource(svg), hasThumbnailFailed);
    if (mark) bus.notification('DB.UPDATE_JOB_VERIFY_STATUS', { job_id: jobId, ...mark });
    if (isUnrecorded) bus.notification('SVG.COMPLETE_PDF_TO_SVG', { job_id: jobId });
  }
}

/** Earlier versions wrote a sentence of the engine, in the language of that moment. */
function isVagueThumbnailFailure({ verify_status, options_json }: JobRow): boolean {
  return verify_status === 'fail' && /^PDF ?(변환 실패|conversion failed|変換失敗)/.test(options_json ?? '');
}
