/** What customer intake found in a file and did with it, step by step, as the line below its name. */
import { isUnderWay } from '../../../../../shared/intake/outcomes.ts';
import { t, textOfCode } from '../../../../i18nRenderer.ts';
import { elapsed, jobLabel } from '../progress/jobTexts.ts';
import { placementPieces, printCopyPieces } from './deliveryPieces.ts';
import { type FileJob, type IntakeFileRow, jobsOf } from './fileRows.ts';
import { colourPieces, fontPieces, structurePieces } from './fixPieces.ts';
import { inspectPieces } from './inspectPieces.ts';
import { finalTag, MendedFile } from './MendedFile.ts';
import { outlinePieces } from './outlinePieces.ts';
import { failure, only, type Pieces, type ResultPiece, say } from './ResultPiece.ts';

/**
 * The order of the array is the order on screen: work under way first, then what was interrupted,
 * then the steps, with the outline copy and the cover sheet last. An entry is false when its step
 * has nothing to tell, and only() takes such a mixed list. One MendedFile is built from the jobs
 * and handed to every step that tells about the mended copy.
 */
export function resultPieces(row: Pick<IntakeFileRow, 'jobs'>): ResultPiece[] {
  const { jobs } = row;
  const { download, unzip, inspect, structfix, fontfix, spot2cmyk, printcopy, doubira, outline } = jobs;
  const file = new MendedFile(jobs);
  const all = jobsOf(row);
  const pieces = only([
    ...all.filter(({ state }) => state === 'running').map((job) => ({ text: `${jobLabel(job)} ${elapsed(job)}` })),
    interruptedPiece(all),
    download?.state === 'failed' && failure(download, 'downloadFailed'),
    ...(hasEnded(unzip) ? unzipPieces(unzip) : []),
    ...(inspect?.state === 'done' && inspect.summary ? inspectPieces(inspect.summary, file) : []),
    inspect?.state === 'failed' && failure(inspect, 'inspectFailed'),
    ...finalPieces(file),
    ...(hasEnded(structfix) ? structurePieces(structfix, file) : []),
    ...(hasEnded(fontfix) ? fontPieces(fontfix, file) : []),
    ...(hasEnded(spot2cmyk) ? colourPieces(spot2cmyk, file) : []),
    ...(hasEnded(printcopy) ? printCopyPieces(printcopy) : []),
    ...placementPieces(download?.summary?.placement),
    ...(outline ? outlinePieces(outline) : []),
    doubira && coverSheetPiece(doubira),
  ]);
  // The text for waiting stands in only when no step had anything to say and every job is still
  // queued. A row with a finished job that yields no piece therefore stays empty instead of
  // claiming to wait.
  const isWaiting = pieces.length === 0 && all.every(({ state }) => state === 'queued');
  return isWaiting ? [{ text: t('intakeJobs.state.queued') }] : pieces;
}

/** What was interrupted has nothing to tell of its work. */
function hasEnded<Job extends FileJob>(job: Job | undefined): job is Job {
  // As a type guard it also rules out undefined, so callers can pass an optional job straight in.
  // A failed job is not filtered out here; the function behind it has to tell the failure, as
  // unzipPieces does.
  return job !== undefined && !isUnderWay(job.state) && job.state !== 'interrupted';
}

function interruptedPiece(jobs: readonly FileJob[]): ResultPiece | false {
  // All interrupted jobs share one muted piece: two of them give both kind names with '·' between.
  const kinds = jobs.filter(({ state }) => state === 'interrupted').map(({ kind }) => t(`intakeJobs.kind.${kind}`));
  return kinds.length > 0 && say('interrupted', { what: kinds.join('·') }, 'muted');
}

function unzipPieces(job: FileJob<'unzip'>): Pieces {
  // The summary can be null, so the counts fall back to 0 here and the texts below need no checks.
  const { already, code, level, pdf = 0, other = 0, skipped = 0, nested = 0 } = job.summary ?? {};
  if (already) return [say('unzipAlready', {}, 'muted')];
  // A code outranks the plain failure text further down, because it says more. 'archive_no_pdf' is
  // let through on purpose of the counts: a finished archive with 3 other files reads as 0 PDFs
  // and 3 others.
  if (code && code !== 'archive_no_pdf') {
    const text = textOfCode(`intakeJobs.archive.${code}`, code);
    return [{ text, tone: level === 'danger' ? 'lv-danger' : 'lv-caution' }];
  }
  if (job.state === 'failed') return [failure(job, 'unzipFailed')];
  // Nested archives get a piece of their own in the caution tone, and none when the count is 0.
  return [say('unzipDone', { pdf, other, skipped }), nested > 0 && say('unzipNested', { count: nested }, 'lv-caution')];
}

function finalPieces({ final }: MendedFile): Pieces {
  if (!final) return [];
  const { name, exists, applied = [], missing } = final;
  // A copy counts as already there only if nothing was applied to it. With exists true and one
  // entry in applied, the ordinary line with the final tag is used.
  const wasThere = exists === true && applied.length === 0;
  return [
    wasThere ? say('finalExists', { name }) : { text: say('final', { name }).text + finalTag() },
    missing && say('fileMissing', {}, 'missing'),
  ];
}

function coverSheetPiece(job: FileJob<'doubira'>): ResultPiece | false {
  const { code, size } = job.summary ?? {};
  if (job.state === 'failed') return failure(job, 'doubiraFailed');
  // A skipped cover sheet is mentioned only when one existed already; any other reason for
  // skipping stays silent.
  if (job.state === 'skipped') return code === 'exists' && say('doubiraExists');
  // A queued or running job gives false here; a running one already has its line at the head of
  // resultPieces.
  return job.state === 'done' && (size ? say('doubiraDoneSize', { size }) : say('doubiraDone'));
}
