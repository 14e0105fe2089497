import { existsSync, statSync } from 'node:fs';
import { readTextNow } from '../../node/filesNow.ts';
import { inTurns } from '../../node/inTurns.ts';
import type { JobRow, JobTicket, QueuedPartRow } from '../../shared/jobs.ts';
import { MOST_COPIES } from '../../shared/nest/mostCopies.ts';
import type { ServiceMediator } from '../base/ServiceMediator.ts';
import { jobFiles, queuedJobIds, readTicket } from '../hotfolder/jobFolders.ts';
import { type WorkFolder, workFolderPath } from '../settings/workFolders.ts';
import type { ListRows } from './MergedRefresh.ts';

type Mark = Pick<QueuedPartRow, 'verify_status' | 'fail_reason'>;

/** One job folder as it was found. */
interface FoundPart {
  ticket: JobTicket;
  job: JobRow | null;
  has: Record<keyof QueuedPartRow['paths'], boolean>;
  /** Why there is no thumbnail and never will be; null when it exists or may still come. */
  thumbFailure: string | null;
}

/** What sets the keyring and the sticker list apart: null keeps a part out of the list. */
type Judge = (part: FoundPart) => (Mark & Pick<QueuedPartRow, 'ready' | 'thumb_exists'>) | null;

/** The keyring parts that wait, newest first. They have arrived once their thumbnail is made or has failed for good. */
export async function keyringParts(bus: ServiceMediator): Promise<Required<ListRows>> {
  const rows = await queuedParts('hotfolder', bus, ({ job, has, thumbFailure }) => {
    if (!has.original) return null;
    const isArriving = !has.thumb && thumbFailure === null;
    const ready = has.svg && has.svg_flattened;
    return { ready, ...keyringMark(job, thumbFailure), ...(isArriving && { thumb_exists: false }) };
  });
  return withArriving(rows, ({ thumb_exists }) => thumb_exists === false);
}

/**
 * The sticker parts that wait, newest first. An image gets its PDF with its cut line. Until then it is arriving, and one
 * that failed before is listed all the same, with the reason.
 */
export async function stickerParts(bus: ServiceMediator): Promise<Required<ListRows>> {
  const rows = await queuedParts('hotfolderSticker', bus, ({ ticket, job, has }) => {
    const ready = has.original || job?.verify_status === 'fail';
    if (!ready && ticket.source_type !== 'image') return null;
    return { ready, thumb_exists: has.thumb, ...stickerMark(job) };
  });
  return withArriving(rows, ({ ready }) => !ready);
}

function withArriving(rows: QueuedPartRow[], isArriving: (row: QueuedPartRow) => boolean): Required<ListRows> {
  return { queuedFolders: rows.filter((row) => !isArriving(row)), arriving: rows.filter(isArriving) };
}

// The lists know these texts and show them in the user's language.
const CONVERSION_FAILED = '변환 실패';
const THUMBNAIL_FAILED = 'PDF 변환 실패';
const LOW_RESOLUTION = '해상도 부족';

function keyringMark(job: JobRow | null, thumbFailure: string | null): Mark {
  if (job?.verify_status === 'fail') return failed(job.options_json || CONVERSION_FAILED);
  if (thumbFailure !== null) return failed(thumbFailure || THUMBNAIL_FAILED);
  return job?.verify_status === 'auto_cutline' ? { verify_status: 'auto_cutline' } : {};
}

function stickerMark(job: JobRow | null): Mark {
  if (job?.verify_status === 'fail') return failed(job.options_json || CONVERSION_FAILED);
  if (job?.verify_status !== 'dpi_warning') return {};
  return { verify_status: 'dpi_warning', fail_reason: job.options_json || LOW_RESOLUTION };
}

const failed = (fail_reason: string): Mark => ({ verify_status: 'fail', fail_reason });

const LONGEST_TURN_MS = 10;

/**
 * A failure on the way gives the empty list.
 *
 * The files are read at once and not as promises, which take the main process twenty times as long, and a list of a
 * thousand parts is read again and again while they are prepared.
 */
async function queuedParts(folder: WorkFolder, bus: ServiceMediator, judge: Judge): Promise<QueuedPartRow[]> {
  try {
    const workPath = workFolderPath(folder);
    const jobIds = await queuedJobIds(workPath);
    const fullyNested = new Set(await bus.request('DB.GET_NESTED_UUIDS', { among: jobIds }).catch(() => []));
    const remaining = (await bus.request('GetRemainingCopies', { among: jobIds }).catch(() => null)) ?? {};
    const rows: QueuedPartRow[] = [];
    const otherWork = inTurns(LONGEST_TURN_MS);
    for (const jobId of jobIds) {
      await otherWork();
      const row = fullyNested.has(jobId) ? null : await partRow(jobId, workPath, bus, judge);
      const left = remaining[jobId];
      if (row) rows.push({ ...row, ...(left && { remaining: Math.min(left, MOST_COPIES) }) });
    }
    return rows.sort((a, b) => b._createdAt - a._createdAt);
  } catch {
    return [];
  }
}

async function partRow(
  jobId: string,
  workPath: string,
  bus: ServiceMediator,
  judge: Judge,
): Promise<QueuedPartRow | null> {
  const files = jobFiles(workPath, jobId);
  const ticket = readTicket(files.ticket);
  if (!ticket) return null; // The watcher has not finished this folder.

  const job = await bus.request('DB.GET_JOB_DATA', { job_id: jobId });
  const paths = { original: files.original, svg: files.svg, svg_flattened: files.flattened, thumb: files.thumb };
  const has = {
    original: existsSync(paths.original),
    svg: existsSync(paths.svg),
    svg_flattened: existsSync(paths.svg_flattened),
    thumb: existsSync(paths.thumb),
  };
  const thumbFailure = has.thumb ? null : readMarker(files.thumbFailure);
  const judgement = judge({ ticket, job, has, thumbFailure });
  if (!judgement) return null;

  return {
    job_id: jobId,
    file_name: job?.file_name || ticket.original_name,
    folder_path: files.folder,
    paths,
    _createdAt: creationTime(files.folder),
    origin: ticket.origin || 'local',
    order: ticket.order ?? null,
    qty: Math.min(Number(ticket.qty) || 1, MOST_COPIES),
    ...(ticket.typed_qty !== undefined && { typed_qty: ticket.typed_qty }),
    ...(ticket.fonts_missing?.length && { fonts_missing: ticket.fonts_missing }),
    ...judgement,
  };
}

/** In milliseconds; 0 where the file system keeps none. */
function creationTime(folder: string): number {
  return Math.trunc(statSync(folder, { throwIfNoEntry: false })?.birthtimeMs ?? 0);
}

/** The reason in a failure marker: the empty text when it cannot be read, null when there is no marker. */
function readMarker(file: string): string | null {
  try {
    return readTextNow(file)?.trim() ?? null;
  } catch {
    return '';
  }
}
