import { fileExists, readWhenFree } from '../../node/files.ts';
import type { CutLineSource } from '../../shared/engineCommands.ts';
import { isCutFromPdf, type JobRow } from '../../shared/jobs.ts';
import { jobFiles, readTicket } from '../hotfolder/jobFolders.ts';

type StoredMark = Pick<JobRow, 'verify_status' | 'options_json'>;
export type Mark = { [Field in keyof StoredMark]: NonNullable<StoredMark[Field]> };

/** What is recorded of a part that got no cut line when nothing more exact is known. */
export const NO_CUT_LINE = 'ERR_CUTLINE_MISMATCH';

/** What earlier versions recorded for the same. */
const OLDER_REASONS = ['칼선불일치', '칼선 불일치', '변환 실패'];

/** A part that is marked already keeps its reason. */
export function isMarkedBad({ verify_status }: StoredMark): boolean {
  return verify_status === 'fail' || verify_status === 'dpi_warning';
}

/** The mark of a part whose cut line has been made; null where another step's mark must stay. */
export function markOfSuccess(job: StoredMark | null, source: CutLineSource, hasThumbnailFailed: boolean): Mark | null {
  if (job && isMarkedBad(job) && (hasThumbnailFailed || !isCutLineFailure(job))) return null;
  return markOf(source);
}

/** What is left to say of a part when the failure of its thumbnail has been taken back. */
export async function markOfCutLine(svg: string): Promise<Mark> {
  return markOf((await fileExists(svg)) ? await cutLineSource(svg) : 'layer');
}

function markOf(source: CutLineSource): Mark {
  return source === 'image_area'
    ? { verify_status: 'auto_cutline', options_json: 'CUTLINE_FROM_IMAGE_AREA' }
    : { verify_status: '', options_json: '' };
}

/** A drawn cut line names the layers or colours that it was found in, and none when it was made from the image. */
export async function cutLineSource(svg: string): Promise<CutLineSource> {
  return / data-names=""/.test((await readWhenFree(svg)).toString()) ? 'image_area' : 'layer';
}

function isCutLineFailure({ verify_status, options_json }: StoredMark): boolean {
  const reason = options_json ?? '';
  return verify_status === 'fail' && (reason.startsWith('ERR_') || OLDER_REASONS.includes(reason));
}

/** Whether a sticker's cut line comes out of its PDF; as long as there is no record, whether there is a PDF. */
export async function takesCutLineFromPdf(workPath: string, jobId: string): Promise<boolean> {
  const files = jobFiles(workPath, jobId);
  const ticket = readTicket(files.ticket);
  return ticket ? isCutFromPdf(ticket) : fileExists(files.original);
}
