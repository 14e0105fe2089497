import type { CutLineSearch, FinishedCut } from '../../app/shared/engineCommands.ts';
import { comparable } from '../pdf/cutLines.ts';
import type * as mupdf from '../pdf/mupdf.ts';
import { entriesOf } from '../pdf/objects.ts';
import { dateString } from '../pdf/PdfWriter.ts';
import { type PdfDictionary, textString } from '../pdf/values.ts';

/** What cut lines are called where nobody has said anything else. */
export const USUAL_CUT_NAMES = ['칼선', 'CutContour', 'CutLine'];
/** The title of stickers that are made here. */
export const STICKER_TITLE = 'Moxtrel sticker';
/** The layer of their die cut, whatever the shop calls its ink. That of the kiss cut has its usual name. */
export const STICKER_DIE_LAYER = 'CutContour';
/** Cuts the sticker but not its backing; such a line must never become a through cut. */
export const USUAL_KISS_NAME = 'PerfCutContour';

/**
 * All names under which a part's cut line may come. On the sheet every line with one of them is cut, so the part is
 * measured by all of them, too.
 */
export function cutNamesToFind({ layer, spot_name = '', kiss_name = '' }: CutLineSearch): string[] {
  const named = layer.split(',');
  const kissNames = [kiss_name, USUAL_KISS_NAME].map(comparable);
  const others = [spot_name, ...USUAL_CUT_NAMES].filter((name) => !kissNames.includes(comparable(name)));
  return [...new Set([...named, ...others].map((name) => name.trim()).filter(Boolean))];
}

export function cutNamesOf({ cutlineNames, cutline1, cutline2, cutline3 }: FinishedCut): string[] {
  const names = cutlineNames?.length ? cutlineNames : [cutline1, cutline2, cutline3];
  return names.filter((name) => typeof name === 'string' && name.trim() !== '') as string[];
}

/** A nested sheet keeps the names by which its parts' cut lines were found, for those who work on it after. */
export function rememberCutNames(names: readonly string[]): PdfDictionary {
  const data = { LastModified: dateString(new Date()), Private: { CutLineNames: names.map(textString) } };
  return { PieceInfo: { MoxtrelBridge: data } };
}

export function rememberedCutNames(pdf: mupdf.PDFDocument): string[] {
  const names = pdf.getTrailer().get('Root', 'PieceInfo', 'MoxtrelBridge', 'Private', 'CutLineNames');
  return entriesOf(names).map((name) => name.asString());
}
