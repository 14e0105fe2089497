/** A file in the results window. */
import type { IntakeJobKind } from '../../../../../shared/intake/intakeJobs.ts';
import { t } from '../../../../i18nRenderer.ts';
import { html, type Markup } from '../../../../widgets/markup.ts';
import { elapsed, kindLabel } from '../progress/jobTexts.ts';
import { fittedSizes, printNormSizeText } from './deliveryPieces.ts';
import { type FileJob, type IntakeFileRow, jobsOf, rowLevel } from './fileRows.ts';
import type { ResultPiece } from './ResultPiece.ts';
import { resultPieces } from './resultPieces.ts';

export function resultRow(row: IntakeFileRow): Markup {
  const level = rowLevel(row);
  // Just these two levels become a class of the row; any other level, or none, leaves it without a
  // frame.
  const frame = level === 'danger' || level === 'caution' ? level : '';
  const { file, path } = representative(row);
  // The separator goes before each piece except the first, so a single piece stands without one.
  const pieces = resultPieces(row).map((piece, index) => [index > 0 && ' · ', pieceMarkup(piece)]);
  return html`
    <div class="result-row ${frame} ${row.child && 'child'}" data-key="${row.key}">
      <div class="result-name">${originTags(row)}<span class="cut" title="${path || file}">${row.child && '↳ '}${file}</span></div>
      ${actionButtons(row)}
      <div class="stages">${jobsOf(row).map(stageBadge)}</div>
      <p class="result-text">${pieces}</p>
      ${fittedPages(row)}
    </div>`;
}

/** The job that names the file. */
export function representative({ jobs }: Pick<IntakeFileRow, 'jobs'>): FileJob {
  // The first job present wins, in this fixed order, and not by state or time. A row with an
  // inspect and an outline job is named by inspect. placesOf() takes its folder from the same job,
  // so a change of order here also changes which folder is opened.
  const { download, unzip, inspect, doubira, structfix, fontfix, spot2cmyk, printcopy, outline } = jobs;
  const first = download ?? unzip ?? inspect ?? doubira ?? structfix ?? fontfix ?? spot2cmyk ?? printcopy ?? outline;
  return first as FileJob; // A row is made of its jobs: there is one.
}

function originTags(row: IntakeFileRow): Markup[] {
  // The origin is carried by the jobs and not by the row. Testing with some() gives each tag at
  // most once, however many jobs carry the same mark.
  const intakes = jobsOf(row).map(({ intake }) => intake);
  // The name doubles as the text key, and with 'Title' added as the key of the tooltip.
  const tag = (name: 'direct' | 'reaccept') =>
    html`<span class="tag" title="${t(`intakeJobs.${name}Title`)}">${t(`intakeJobs.${name}`)}</span>`;
  return [
    ...(intakes.some((intake) => intake?.source === 'direct') ? [tag('direct')] : []),
    ...(intakes.some((intake) => intake?.reaccept_notice_id) ? [tag('reaccept')] : []),
  ];
}

function pieceMarkup({ text, tone }: ResultPiece): Markup {
  return tone ? html`<span class="${tone}">${text}</span>` : html`<span>${text}</span>`;
}

// ---- Steps ---------------------------------------------------------------------------------------

type Look = FileJob['state'] | 'partial';

/**
 * The Record type demands a mark for each look, so a new job state fails type checking until it
 * has one here.
 */
const MARKS: Readonly<Record<Look, string>> = {
  queued: '…',
  running: '⟳',
  done: '✓',
  failed: '✕',
  skipped: '–',
  interrupted: '‖',
  partial: '!',
};

/**
 * A partial job gets the class and mark of 'partial', while its tooltip still names the real
 * state. A font fix that is done with status 'none' shows '!' and says done in the title.
 */
function stageBadge(job: FileJob): Markup {
  const { state } = job;
  const look = isPartial(job) ? 'partial' : state;
  const label = kindLabel(job);
  const time = elapsed(job);
  // Queued and interrupted jobs get no time in the tooltip. A running job has it there and in the
  // badge itself.
  const took = time && state !== 'queued' && state !== 'interrupted' ? ` (${time})` : '';
  const title = `${label} — ${t(`intakeJobs.state.${state}`)}${took}`;
  return html`<span class="tag ${look}" title="${title}">${MARKS[look]} ${label}${state === 'running' && ` ${time}`}</span>`;
}

/**
 * Each test gets the summary type of its own kind. The entries are optional: a kind without one
 * can't be partial. The result is unknown because a test may return a code or a count, which
 * isPartial turns into a boolean.
 */
type Partly = { [Kind in IntakeJobKind]?: (summary: NonNullable<FileJob<Kind>['summary']>) => unknown };

/** Steps that have ended well, and yet left something that somebody should know. */
const IS_PARTLY_DONE: Partly = {
  fontfix: ({ status }) => status === 'partial' || status === 'none',
  // Trouble with the type3Rgb part counts only when it comes with a code; 'none' without a code is
  // no reason for a mark.
  spot2cmyk: ({ status, type3Rgb }) =>
    status === 'none' || ((type3Rgb?.status === 'failed' || type3Rgb?.status === 'none') && type3Rgb.code),
  // Status 'none' counts only with a code other than 'no_final'. The three Failed values count
  // whatever the status is, so even a created copy is marked when one of them is set.
  structfix: ({ status, code, annotsFailed, type3Failed, hiddenFailed }) =>
    (status === 'none' && code && code !== 'no_final') || annotsFailed || type3Failed || hiddenFailed,
  outline: ({ status, substitute }) => status === 'partial' || status === 'none' || substitute,
};

export function isPartial({ kind, state, summary }: Pick<FileJob, 'kind' | 'state' | 'summary'>): boolean {
  // Looking up by kind loses the link between a kind and its summary type, hence the cast. It
  // holds as long as kind and summary come from the same job.
  const isPartlyDone = IS_PARTLY_DONE[kind] as ((summary: object) => unknown) | undefined;
  // The state is asked first, so a failed or skipped job keeps its own mark and is never shown as
  // partial.
  return state === 'done' && summary !== null && Boolean(isPartlyDone?.(summary));
}

// ---- Page sizes ----------------------------------------------------------------------------------

/** The pages of each size, as the print server wants them typed in for mixed paper. */
function fittedPages({ jobs: { printcopy } }: IntakeFileRow): Markup | false {
  const norm = printcopy?.summary?.norm;
  // Nothing is shown while the print copy is queued or running, or when its norm failed.
  if (!printcopy || !norm || norm.status === 'failed' || ['queued', 'running'].includes(printcopy.state)) return false;
  const sizes = fittedSizes(norm).filter(({ pages }) => pages);
  // Sizes without pages are dropped first, then at least two must remain. A file whose pages all
  // have one size needs no list.
  if (sizes.length < 2) return false;
  // The pages are split off so that only the size itself goes into its text. The same page text is
  // shown, put in the tooltip and placed on the button for copying.
  const line = ({ pages, ...size }: (typeof sizes)[number]) => html`
    <div>
      <span>${printNormSizeText(size)}</span>
      <code class="cut" title="${pages}">${pages}</code>
      <button type="button" class="btn sm" data-copy="${pages}">${t('intakeJobs.printNormCopy')}</button>
    </div>`;
  return html`<div class="result-sizes">${sizes.map(line)}</div>`;
}

// ---- Places --------------------------------------------------------------------------------------

export type Place = 'openFolder' | 'openReport' | 'openPlaced' | 'openOutline';

function actionButtons(row: IntakeFileRow): Markup | false {
  // Each key that placesOf() returns becomes a button, in the order in which it is listed there.
  const places = Object.keys(placesOf(row)) as Place[];
  const button = (place: Place) =>
    html`<button type="button" class="link" data-place="${place}">${t(`intakeJobs.${place}`)}</button>`;
  return places.length > 0 && html`<div class="result-acts">${places.map(button)}</div>`;
}

/** What can be opened from the row, with its path. */
export function placesOf(row: IntakeFileRow): { [Name in Place]?: string } {
  // A place without a path is left out as a key, not set to undefined, because actionButtons()
  // makes a button from every key it finds.
  const { download, inspect, unzip, outline } = row.jobs;
  const { folder } = representative(row);
  // With || an empty report path of the inspection also falls back to the one of the archive.
  const report = inspect?.summary?.reportPath || unzip?.summary?.reportPath;
  const wantsLook = ['danger', 'caution'].includes(rowLevel(row) ?? '');
  // The place it was moved to is offered only if it differs from the folder of the download, which
  // would otherwise be opened by two buttons.
  const moved = download && wasMoved(download) ? folderOf(download.path) : '';
  const outlined = outline?.state === 'done' ? folderOf(outline.summary?.path) : '';
  return {
    ...(folder && { openFolder: folder }),
    ...(report && wantsLook && { openReport: report }),
    ...(moved && moved !== download?.folder && { openPlaced: moved }),
    ...(outlined && { openOutline: outlined }),
  };
}

/**
 * Only a placement with one of these actions counts as a move; after any other, openPlaced is not
 * offered.
 */
const MOVES = ['move_to_originals', 'move_to_problem', 'stash', 'discard'];

function wasMoved({ summary }: FileJob<'download'>): boolean {
  const { ok, deleted, missing, action = '' } = summary?.placement ?? {};
  // The placement must have succeeded, and the file must be neither deleted nor missing, or there
  // would be nothing to open.
  return ok === true && !deleted && !missing && MOVES.includes(action);
}

/** Empty for a file without a folder, or right below the root. */
function folderOf(path = ''): string {
  // The later of both kinds of separator ends the folder: 'in/a.pdf' is cut at 2 and gives 'in'.
  // For 'a.pdf' both searches give -1, and the 0 keeps slice from counting from the end, so the
  // result is empty.
  return path.slice(0, Math.max(0, path.lastIndexOf('\\'), path.lastIndexOf('/')));
}
