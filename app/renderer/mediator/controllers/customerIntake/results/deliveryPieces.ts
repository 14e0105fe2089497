/** Where a file went: to the folder from which the shop prints, and its original to where it is kept. */
import type { NormSummary, ReceivedSummary } from '../../../../../shared/intake/jobSummaries.ts';
import { monthDay } from '../../../../../shared/intake/placement.ts';
import { thousands } from '../../../../../shared/intake/textPieces.ts';
import { type KeyPart, t, textOfCode } from '../../../../i18nRenderer.ts';
import { copyErrorText } from '../copyErrorText.ts';
import type { FileJob } from './fileRows.ts';
import { type Pieces, type ResultPiece, say, type Tone } from './ResultPiece.ts';

/**
 * The state goes in beside the summary because a failed job may have no summary at all: the empty
 * record then still leads to the text for a failed copy with an unknown reason. What is said of
 * the page sizes follows the copy itself.
 */
export function printCopyPieces({ state, summary }: FileJob<'printcopy'>): Pieces {
  return [printCopyPiece(state, summary ?? {}), ...normPieces(summary?.norm)];
}

function printCopyPiece(
  state: FileJob['state'],
  { status, code, error, retry }: Partial<NonNullable<FileJob<'printcopy'>['summary']>>,
): ResultPiece | false {
  // The order decides. A copy that is done is told as done whatever its summary holds, and the two
  // skipped cases are looked at before the failure, so a failed job with the code "danger" gets a
  // muted line and not an error.
  if (state === 'done') return say('printCopyOk');
  if (status === 'skipped_danger' || code === 'danger') return say('printCopyDanger', {}, 'muted');
  if (status === 'skipped_ai' || code === 'ai_no_final') return say('printCopyAi', {}, 'muted');
  // Of a file whose PDF came with it the inspection speaks.
  return state === 'failed' && say(retry ? 'printCopyRetry' : 'printCopyFailed', { why: copyError(error) }, 'err');
}

/** Why a copy did not arrive. */
export function copyError(error: string | null | undefined): string {
  // Null, undefined and an empty string all end in the text for an unknown reason.
  return error ? copyErrorText(error) : t('intakeJobs.code.unknown');
}

function normPieces(norm: NormSummary | undefined): Pieces {
  if (!norm) return [];
  const { status, code = '', changed = 0, nonstandard = 0 } = norm;
  if (status === 'failed') {
    // A code without a text of its own, or no code, falls back to the general one.
    const why = textOfCode(`intakeJobs.printNormCode.${code}`, t('intakeJobs.printNormCode.failed'));
    return [say('printNormFailed', { why }, 'lv-caution')];
  }
  const sizes = fittedSizes(norm).map(printNormSizeText).join(' · ');
  // This is put straight behind the sizes, in the same piece, so it is told only if at least one
  // size is. With the counts 3 and 0 and two pages changed, there is one piece: the first size,
  // then the two changed pages.
  const resized = changed > 0 ? say('printNormChanged', { count: thousands(changed) }).text : '';
  return [
    sizes !== '' && { text: say('printNorm', { sizes }).text + resized },
    nonstandard > 0 && say('printNormNonstandard', { count: thousands(nonstandard) }, 'muted'),
  ];
}

export function fittedSizes({ sizes = [] }: NormSummary): NonNullable<NormSummary['sizes']> {
  return sizes.filter(({ count }) => count > 0);
}

/** "8-jeol 1,234 pp." */
export function printNormSizeText({ key, count }: { key: string; count: number }): string {
  // The inner lookup is the fallback of the outer one: first the name made for this list, then the
  // general name of the size, last the bare key.
  const size = textOfCode(`intakeJobs.printNormSizeName.${key}`, textOfCode(`impose.size.${key}`, key));
  return t('intakeJobs.printNormSize', { size, count: thousands(count) });
}

type Placement = ReceivedSummary['placement'];

export function placementPieces(placement: Placement | undefined): Pieces {
  if (!placement || placement.mode === 'keep') return [];
  const piece = placementPiece(placement);
  // That the file is gone is said only behind a piece that names its place. A stashed file is
  // excepted, as its own piece already turns into "stashExpired" when it is missing.
  return [piece, piece && placement.missing && placement.action !== 'stash' && say('fileMissing', {}, 'missing')];
}

function placementPiece({ action, ok, code, folderName, note, ...placement }: Placement): ResultPiece | false {
  const place = (name: KeyPart<'intakeJobs.place.'>, tone: Tone = 'muted', values = {}) => ({
    text: t(`intakeJobs.place.${name}`, values),
    tone,
  });
  // Only an explicit false is a failure; a record without the field is told as if it had gone
  // well.
  if (ok === false) return place(code === 'busy' ? 'busy' : 'failed', 'lv-caution');
  const usual = action === 'move_to_problem' ? 'intakeJobs.place.problemFolder' : 'intakeJobs.place.originalsFolder';
  // An empty folder name counts as none and gives way to the usual one for the action.
  const folder = folderName || t(usual);
  switch (action) {
    case 'move_to_originals':
      return place('movedOriginals', 'muted', { folder });
    case 'copy_to_originals':
      return place('copiedOriginals', 'muted', { folder });
    case 'move_to_problem':
      return place('movedProblem', 'lv-danger', { folder });
    case 'stash':
      return placement.missing
        ? place('stashExpired')
        : place('stashed', 'muted', { date: monthDay(placement.keepUntil) });
    case 'discard':
      // Held comes before deleted: as long as the record says held, the row shows the date until
      // which it is, whatever the other flags are.
      if (placement.held) return place('held', 'lv-caution', { date: monthDay(placement.holdUntil) });
      if (!placement.deleted) return place('pendingDelete');
      return place(placement.fromArchive ? 'deletedArchive' : 'deleted');
    default:
      return note === 'final_existed' && place('finalExisted');
  }
}
