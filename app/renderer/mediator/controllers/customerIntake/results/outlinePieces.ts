/** What came of the copy whose text is outlines. */
import type { CountedGlyphs } from '../../../../../shared/intake/copyCommands.ts';
import {
  KEPT_KINDS,
  keptKind,
  OUTLINE_MAX_PAGES,
  type OutlineSummary,
} from '../../../../../shared/intake/outlineCopies.ts';
import { t, textOfCode } from '../../../../i18nRenderer.ts';
import { copyError } from './deliveryPieces.ts';
import type { FileJob } from './fileRows.ts';
import { inBrackets, type Pieces, type ResultPiece, type ResultText, say } from './ResultPiece.ts';

type Outline = Partial<OutlineSummary>;

/**
 * A running or interrupted job gives nothing here; the line on interrupted jobs names the outline
 * together with the others. A job without a summary goes on with an empty one and ends in
 * `failedPiece` with an unknown reason.
 */
export function outlinePieces({ state, summary }: FileJob<'outline'>): Pieces {
  if (state === 'queued') return [say('outlineQueued', {}, 'muted')];
  if (state === 'running' || state === 'interrupted') return [];
  const copy = summary ?? {};
  const { status, code, substitute } = copy;
  const isMade = status === 'created' || status === 'partial';
  // Details on pages, glyphs and fonts follow just when the copy has no `code`. A copy that could
  // not be delivered therefore keeps to its error, with at most the caution on substitute fonts
  // after it.
  return [
    resultPiece(copy),
    isMade && substitute && say('outlineSubstitute', {}, 'lv-caution'),
    ...(!code && (isMade || status === 'none') ? [keptPagesPiece(copy), ...glyphPieces(copy), fontsPiece(copy)] : []),
  ];
}

/**
 * The delivery codes are looked at before `status`, because a copy that was made but not delivered
 * still has the status `created` and would otherwise be told as done.
 */
function resultPiece(copy: Outline): ResultPiece {
  const { status, code, error, outlined = 0, textPages: text = 0, left = 0 } = copy;
  if (code === 'deliver_retry') return say('outlineRetry', { outlined, text, why: reasonOf(error) }, 'err');
  if (code === 'deliver_failed') return say('outlineGaveUp', { why: reasonOf(error) }, 'err');
  switch (status) {
    case 'created':
      return say('outlineDone', { outlined, text, size: megabytes(copy.sizeOut ?? 0) });
    case 'partial':
      return say('outlinePartial', { outlined, text, left, why: keptReason(copy) }, 'lv-caution');
    case 'none':
      return say('outlineNone', { why: keptReason(copy) }, 'lv-caution');
    case 'skipped':
      return skippedPiece(copy);
    default:
      return failedPiece(copy);
  }
}

function skippedPiece({ code, error, pages = 0, maxPages }: Outline): ResultPiece {
  switch (code) {
    case 'no_text':
      return say('outlineSkipNoText', {}, 'muted');
    case 'too_many_pages':
      // `||` also replaces a limit of 0 with `OUTLINE_MAX_PAGES`.
      return say('outlineSkipPages', { pages, max: maxPages || OUTLINE_MAX_PAGES }, 'muted');
    case 'queue_full':
      return say('outlineSkipFull', {}, 'muted');
    case 'off':
      return say('outlineSkipOff', {}, 'muted');
    default:
      // `error` is the closer reason where both are there: `source_missing` with `no_space` reads
      // "disk full".
      return say('outlineSkipped', { why: reasonOf(error ?? code) }, 'muted');
  }
}

function failedPiece({ code, deadlineS }: Outline): ResultPiece {
  if (code === 'outline_unavailable_pdfium_api') return say('outlineNoPdfiumApi', {}, 'err');
  if (code === 'unexpected') return say('outlineUnexpected', {}, 'err');
  // The limit is named just when it is known and not 0: 600 gives "timed out (limit 600 s)",
  // otherwise the timeout gets its plain text.
  const isLimited = code === 'timeout' && deadlineS;
  const why = isLimited ? t('intakeJobs.outlineCode.timeoutLimit', { s: deadlineS }) : reasonOf(code);
  return say('outlineFailed', { why }, 'err');
}

function reasonOf(code: string | null | undefined): string {
  return code ? textOfCode(`intakeJobs.outlineCode.${code}`, copyError(code)) : t('intakeJobs.code.unknown');
}

/** Why most of the pages that have text still do. */
function keptReason({ keptKinds = {} }: Outline): string {
  // With `gate` on 2 pages and `blank` on 1, `gate` is the reason told. On a tie the kind that
  // came first stays first, as the sort is stable. No count above 0 leaves `most` undefined and
  // the reason unknown.
  const [most] = Object.entries(keptKinds)
    .filter(([, pages]) => pages > 0)
    .sort(([, a], [, b]) => b - a);
  const kind = KEPT_KINDS.find((known) => known === most?.[0]);
  return kind ? t(`intakeJobs.outlineKept.${kind}`) : t('intakeJobs.code.unknown');
}

/** "3·4(differed from the original)·9(blank glyphs)" */
function keptPagesPiece({ keptPages, keptPagesTotal, left = 0 }: Outline): ResultPiece | false {
  const pages = (keptPages ?? []).filter(({ page }) => page > 0);
  if (pages.length === 0 || left <= 0) return false;
  const shown = pages.slice(0, 10).map(({ page, reason }) => ({ page, why: keptPageReason(reason) }));
  // Neighbours with the same reason share one bracket, written after the last of them. The final
  // page has no next one to compare with, so it gets its reason too.
  const list = shown.map(({ page, why }, at) => (shown[at + 1]?.why === why ? page : `${page}(${why})`)).join('·');
  // The total may exceed the pages listed: 25 in total with 3 shown leaves "22 more". Without a
  // total, the listed pages are counted.
  const rest = (keptPagesTotal || pages.length) - shown.length;
  const more = rest > 0 ? say('outlineKeptMore', { n: rest }).text : '';
  return say('outlineKeptPages', { list, more }, 'muted');
}

function keptPageReason(reason: string): string {
  // This prefix is looked for before `keptKind` gets the reason, so such a page is told as
  // `substitute` whatever `keptKind` would say.
  const kind = reason.startsWith('substitute mismatch') ? 'substitute' : keptKind(reason);
  return t(`intakeJobs.outlineKept.${kind}`);
}

function glyphPieces({ glyphNotes, substitute }: Outline): Pieces {
  const { blank_empty, notdef_blank, notdef_drawn, substitute_missing } = glyphNotes ?? {};
  const note = (
    name: ResultText,
    tone: 'lv-info' | 'lv-caution',
    ...glyphs: readonly (CountedGlyphs | undefined)[]
  ) => {
    // One note can cover several groups: 2 in `blank_empty` and 5 in `notdef_blank` make "7
    // chars".
    const n = glyphs.reduce((sum, each) => sum + (each?.count ?? 0), 0);
    return n > 0 && say(name, { n, uni: codePoints(glyphs) }, tone);
  };
  // In a copy with other fonts than the customer's there is no "original font" to speak of.
  const neutral = substitute ? 'Neutral' : '';
  return [
    note(`outlineNoteBlank${neutral}`, 'lv-info', blank_empty, notdef_blank),
    note(`outlineNoteNotdefDrawn${neutral}`, 'lv-info', notdef_drawn),
    note('outlineNoteSubstMissing', 'lv-caution', substitute_missing),
  ];
}

function codePoints(glyphs: readonly (CountedGlyphs | undefined)[]): string {
  const counts: Record<string, number> = Object.assign({}, ...glyphs.map((each) => each?.unicode));
  // "?" stands for no code point that could be shown, so it is left out here though it still
  // counts in the number of glyphs. The three most frequent of the others are named.
  const known = Object.entries(counts).filter(([code]) => code !== '?');
  const first = known.sort(([, a], [, b]) => b - a).slice(0, 3);
  return inBrackets(first.map(([code]) => characterOf(code)).join(' · '));
}

/** "가 U+AC00", where there is something to be seen. */
function characterOf(code: string): string {
  const digits = /^U\+([0-9A-F]{4,6})$/.exec(code)?.[1];
  const point = digits ? Number.parseInt(digits, 16) : Number.NaN;
  // A code that does not parse gives NaN, which fails the comparison. The upper bound keeps
  // `fromCodePoint` from throwing on six digits such as FFFFFF. Both end with the bare code, as
  // does a control character like U+0007.
  const character = point <= 0x10ffff ? String.fromCodePoint(point) : '';
  return /^[\p{L}\p{N}\p{P}\p{S}\p{M}]$/u.test(character) ? `${character} ${code}` : code;
}

function fontsPiece({ fontSubst }: Outline): ResultPiece | false {
  const fonts = fontSubst ?? [];
  const list = fonts.slice(0, 3).map(({ from, to }) => `${from} → ${to}`);
  const more = fonts.length > 3 ? say('outlineFontSubstMore', { n: fonts.length - 3 }).text : '';
  return fonts.length > 0 && say('outlineFontSubst', { list: list.join(', '), more }, 'lv-caution');
}

/** "2.1MB", "512KB" */
function megabytes(bytes: number): string {
  // 2,200,000 bytes give "2.1MB". Below one megabyte the size is at least 1, so a copy of 10 bytes
  // reads "1KB" and not "0KB".
  if (bytes >= 1024 ** 2) return `${(bytes / 1024 ** 2).toFixed(1)}MB`;
  return `${Math.max(1, Math.round(bytes / 1024))}KB`;
}
