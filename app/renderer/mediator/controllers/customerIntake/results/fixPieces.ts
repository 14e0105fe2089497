/** What the three fixes did. Earlier versions made a copy for each, and their records name it. */
import { aiBytesText } from '../../../../../shared/intake/aiFormat.ts';
import type { StructureAction, StructureActionKind } from '../../../../../shared/intake/fixCommands.ts';
import type { FontSummary, StructureSummary, Type3RgbSummary } from '../../../../../shared/intake/jobSummaries.ts';
import { thousands } from '../../../../../shared/intake/textPieces.ts';
import { type KeyPart, t, textOfCode } from '../../../../i18nRenderer.ts';
import { joined } from '../progress/jobTexts.ts';
import type { FileJob } from './fileRows.ts';
import { finalTag, type MendedFile } from './MendedFile.ts';
import { failure, inBrackets, type Pieces, type ResultPiece, type ResultText, say } from './ResultPiece.ts';

// ---- Structure -----------------------------------------------------------------------------------

export function structurePieces(job: FileJob<'structfix'>, file: MendedFile): Pieces {
  const summary = job.summary ?? {};
  const { status, code, reason, orphansLeft = 0 } = summary;
  // A failure is told before the status is looked at. Running out of time has a text of its own,
  // without a reason in brackets.
  if (job.state === 'failed') return [code === 'timeout' ? stopped('structTimeout') : failure(job, 'structFailed')];
  const left = orphansLeft > 0 && say('structLeft', { count: orphansLeft }, 'lv-caution');
  if (status === 'created') {
    // Records with one copy for each fix tell of the copy; those with a common copy tell what was
    // done to it.
    if (!file.hasOneCopy) return [...structureCopyPieces(summary, file), left];
    // The general text steps in when no deed has words, for example when the only action is a
    // merge with a count of 0.
    const done = joined(...structureDeeds(summary.actions ?? [])) || t('intakeJobs.result.structFixed');
    return [{ text: done + file.notInFinal('structfix') }, left, ...leftOutPieces(summary)];
  }
  if (status === 'none') {
    // The filter is needed before the length is asked for: the list has three entries even when
    // nothing was left out, each of them then falsy.
    const leftOut = file.hasOneCopy ? leftOutPieces(summary).filter(Boolean) : [];
    if (leftOut.length > 0) return leftOut;
    return [code === 'no_final' ? say('structNoFinal', {}, 'muted') : withReason('structNone', reason)];
  }
  // Any other code, or none yet, leaves the row without a text for this step.
  return [code === 'exists' && say('structExists'), code === 'damaged' && say('structDamaged')];
}

function structureCopyPieces(
  { mergedInto, outPath, outMissing }: Partial<StructureSummary>,
  { jobs }: MendedFile,
): Pieces {
  // The tag belongs to the last copy in the chain of structure, fonts and colours. If the font
  // step or the colour step made a copy as well, the tag isn't put here.
  const isFinal = outPath && !isFontCopyMade(jobs.fontfix?.summary) && jobs.spot2cmyk?.summary?.status !== 'created';
  return [
    mergedInto ? say('structMerged') : { text: t('intakeJobs.result.structCreated') + (isFinal ? finalTag() : '') },
    outMissing && missing(),
  ];
}

function structureDeeds(actions: readonly Partial<StructureAction>[]): (string | false)[] {
  // Kinds not yet told. Each call of "of" takes its kind out, and what remains at the end gets the
  // general text. With "permissions_removed" and one kind that is never asked for, two texts come
  // out: the one for permissions and the general one.
  const rest = new Set(actions.map(({ kind }) => kind));
  const of = (kind: StructureActionKind | 'type3_unshared') => {
    rest.delete(kind as StructureActionKind);
    return actions.filter((action) => action.kind === kind);
  };
  // An action without the field adds nothing.
  const sum = (some: readonly Partial<StructureAction>[], field: 'count' | 'widgets' | 'glyphs' | 'bytes') =>
    some.reduce((total, action) => total + (action[field] ?? 0), 0);
  const told = (name: ResultText, values: Readonly<Record<string, unknown>>) => say(name, values).text;
  const counted = (name: ResultText, count: number) => count > 0 && told(name, { count });

  const annotations = of('annots_flattened');
  const letters = of('type3_outlined');
  const illustrator = of('ai_private_removed');
  // The entries are worked out from top to bottom, so the look at "rest" has to stay last: further
  // up, it would still hold kinds that are told below it. Flattened annotations add up two fields:
  // 3 annotations and 2 widgets are told as 5.
  return [
    of('permissions_removed').length > 0 && told('permRemoved', {}),
    counted('type3Unshared', sum(of('type3_unshared'), 'count')),
    counted('cropmarksMerged', sum(of('cropmarks_merged'), 'count')),
    counted('annotsFlattened', sum(annotations, 'count') + sum(annotations, 'widgets')),
    letters.length > 0 && told('type3OutlinedPart', { count: thousands(sum(letters, 'glyphs')) }),
    illustrator.length > 0 && told('aiStripped', { size: aiBytesText(sum(illustrator, 'bytes')) }),
    counted('hiddenRemovedPart', sum(of('hidden_layers_removed'), 'count')),
    rest.size > 0 && told('structFixed', {}),
  ];
}

/** Fixes that would have changed the picture. */
function leftOutPieces({ annotsFailed, type3Failed, hiddenFailed }: Partial<StructureSummary>): Pieces {
  // These stand beside the deeds, as one copy can have some fixes and lack others.
  return [
    annotsFailed && say('annotsFailed', {}, 'lv-caution'),
    type3Failed && say('type3Failed', { reason: type3Reason(type3Failed) }, 'lv-caution'),
    hiddenFailed && say('hiddenFailed', { reason: hiddenReason(hiddenFailed) }, 'lv-caution'),
  ];
}

function hiddenReason(code: string): string {
  return textOfCode(`intakeJobs.hiddenWhy.${code}`, t('intakeJobs.hiddenWhy.failed'));
}

function type3Reason({ code, where = ['other'], bad }: NonNullable<StructureSummary['type3Failed']>): string {
  const other = t('intakeJobs.type3Where.other');
  // The set is made of the finished texts, not of the codes: two places without words of their own
  // both become "other", which is then said once.
  const places = new Set(where.map((place) => textOfCode(`intakeJobs.type3Where.${place}`, other)));
  // A count that wasn't recorded shows as a question mark.
  const values = { count: bad ?? '?', where: [...places].join('·') };
  return textOfCode(`intakeJobs.type3Why.${code}`, t('intakeJobs.type3Why.failed'), values);
}

// ---- Fonts ---------------------------------------------------------------------------------------

export function fontPieces(job: FileJob<'fontfix'>, file: MendedFile): Pieces {
  const summary = job.summary ?? {};
  const { status, code, reason, unfixed = 0 } = summary;
  if (job.state === 'failed') return [code === 'timeout' ? stopped('fixTimeout') : failure(job, 'fixFailed')];
  if (status === 'created') return fixedFontPieces(summary, file);
  if (status === 'partial') {
    // A partial copy is told like a whole one, with the number of fonts that are still unfixed
    // behind it.
    return [...fixedFontPieces(summary, file), say('fixPartial', { count: unfixed }, 'lv-caution')];
  }
  if (status === 'none') return [withReason('fixNone', reason)];
  return [code === 'exists' && say('fixExists'), code === 'damaged' && say('fixDamaged')];
}

function fixedFontPieces({ counts, fixedMissing }: Partial<FontSummary>, file: MendedFile): Pieces {
  const { type_fix = 0, pc = 0, liberation = 0, noto = 0 } = counts ?? {};
  // Whether nothing but the format was put right. With "type_fix" 2 and the rest 0, the main text
  // says just that. With "type_fix" 2 and "pc" 1, the main text is about the fonts, and the 2
  // follow in a piece of their own.
  const isFormatOnly = type_fix > 0 && pc + liberation + noto === 0;
  const { text } = say(isFormatOnly ? 'typeFixed' : file.hasOneCopy ? 'fontFixed' : 'fixCreated');
  // Only the colour step comes after this one, so its copy alone can take the tag away.
  const isFinal = !file.hasOneCopy && file.jobs.spot2cmyk?.summary?.status !== 'created';
  return [
    { text: text + (isFinal ? finalTag() : file.notInFinal('fontfix')) },
    fixedMissing && missing(),
    type_fix > 0 && !isFormatOnly && say('typeFixedCount', { count: type_fix }),
  ];
}

/**
 * A partly fixed file has a copy too, which follows the one of the structure step.
 */
function isFontCopyMade(summary: Partial<FontSummary> | null | undefined): boolean {
  return summary?.status === 'created' || summary?.status === 'partial';
}

// ---- Colours -------------------------------------------------------------------------------------

export function colourPieces(job: FileJob<'spot2cmyk'>, file: MendedFile): Pieces {
  const summary = job.summary ?? {};
  const { status, code, reason, type3Rgb: letters, converted = [], spotOn, fromFontfix, outMissing } = summary;
  if (job.state === 'failed') return [code === 'timeout' ? stopped('spotTimeout') : failure(job, 'spotFailed')];
  if (status === 'created' && file.hasOneCopy) {
    const spots = say('spotConverted').text;
    // If the record has letters, spot colours are named only if some were converted. With none
    // converted and letters that were not recoloured, both parts are false, and the general text
    // keeps the piece from being empty.
    const done = letters ? joined(converted.length > 0 && spots, letterColourText(letters, file)) || spots : spots;
    return [{ text: done + file.notInFinal('spot2cmyk') }, letters && letterColourNote(letters, file)];
  }
  if (status === 'created') {
    const { text } = say(fromFontfix ? 'spotCreatedFixed' : 'spotCreated');
    // No condition is needed for the tag: the copies of the other two steps give way to this one.
    return [{ text: text + finalTag() }, outMissing && missing()];
  }
  if (status === 'none') {
    // When letters were dealt with and spot colours were switched off, it would mislead to say
    // that there were none to convert. A record without the switch counts as switched on.
    const isAsked = !letters || spotOn !== false;
    return [letters && letterColourNote(letters, file), isAsked && withReason('spotNone', reason)];
  }
  return [code === 'exists' && say('spotExists'), code === 'damaged' && say('spotDamaged')];
}

function letterColourText(letters: Partial<Type3RgbSummary>, { outlined, jobs }: MendedFile): string | false {
  const { status, fixed = 0, unfixed, method, profile: name } = letters;
  if (status !== 'applied') return false;
  // The profile is named only for the method "icc", and only if its name is known; otherwise the
  // text for an approximation stands in.
  const profile = (method === 'icc' && name) || t('intakeJobs.result.type3RgbApprox');
  if (!outlined) return say('type3RgbFixed', { count: fixed, profile }).text;
  // Each letter is a drawing of its own now; the inspection counted the places.
  const places = (!unfixed && jobs.inspect?.summary?.type3Rgb) || fixed;
  return say('type3RgbFixedOutlined', { count: places, glyphs: thousands(fixed), profile }).text;
}

function letterColourNote({ status, code }: Partial<Type3RgbSummary>, { outlined }: MendedFile): ResultPiece | false {
  if (status === 'applied') return false;
  // The type admits only names that also exist with "Outlined" behind them, so the name put
  // together here always has a text.
  const note = (name: KeyPart<'intakeJobs.result.', 'Outlined'> & ResultText, tone: 'lv-caution' | 'err') =>
    say(outlined ? `${name}Outlined` : name, {}, tone);
  // The code is asked before the status: a known cause is a caution even if the status is
  // "failed", and only a failure without one of these codes is shown as an error.
  if (code === 'render_mismatch') return note('type3RgbGate', 'lv-caution');
  if (code === 'unfixable') return note('type3RgbUnfixable', 'lv-caution');
  return status === 'failed' && note('type3RgbFailed', 'err');
}

const stopped = (name: ResultText) => say(name, {}, 'err');
const missing = () => say('fileMissing', {}, 'missing');
/**
 * Without a reason the brackets are left out as well.
 */
const withReason = (name: ResultText, reason: string | null | undefined) => ({
  text: say(name).text + inBrackets(reason),
});
