import type { CutLineSource } from '../../shared/engineCommands.ts';
import { isCutFromPdf, type JobRow } from '../../shared/jobs.ts';
import { fileExists } from '../base/files.ts';
import { jobFiles, readTicket } from '../hotfolder/jobFolders.ts';

type Mark = Pick<JobRow, 'verify_status' | 'options_json'>;

/** What is recorded of a part that got no cut line when nothing more exact is known. */
export const NO_CUT_LINE = 'ERR_CUTLINE_MISMATCH';

/** What earlier versions recorded for the same. */
const OLDER_REASONS = ['칼선불일치', '칼선 불일치', '변환 실패'];

/** A part that is marked already keeps its reason. */
export function isMarkedBad({ verify_status }: Mark): boolean {
  return verify_status === 'fail' || verify_status === 'dpi_warning';
}

/** The mark of a part whose cut line has been made; null where another step's mark must stay. */
export function markOfSuccess(job: Mark | null, source: CutLineSource | undefined): Mark | null {
  if (job && isMarkedBad(job) && !isCutLineFailure(job)) return null;
  return source === 'image_area'
    ? { verify_status: 'auto_cutline', options_json: 'CUTLINE_FROM_IMAGE_AREA' }
    : { verify_status: '', options_json: '' };
}

function isCutLineFailure({ verify_status, options_json }: Mark): boolean {
  const reason = options_json ?? '';
  return verify_status === 'fail' && (reason.startsWith('ERR_') || OLDER_REASONS.includes(reason));
}

/** Whether a sticker's cut line comes out of its PDF; as long as there is no record, whether there is a PDF. */
export async function takesCutLineFromPdf(workPath: string, jobId: string): Promise<boolean> {
  const files = jobFiles(workPath, jobId);
  const ticket = await readTicket(files.ticket);
  return ticket ? isCutFromPdf(ticket) : fileExists(files.original);
}
