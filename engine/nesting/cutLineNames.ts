import type { FinishedCut } from '../../app/shared/engineCommands.ts';
import type * as mupdf from '../pdf/mupdf.ts';
import { entriesOf } from '../pdf/objects.ts';
import { dateString } from '../pdf/PdfWriter.ts';
import { type PdfDictionary, textString } from '../pdf/values.ts';

/** What cut lines are called where nobody has said anything else. */
export const USUAL_CUT_NAMES = ['칼선', 'CutContour'];
/** Cuts the sticker but not its backing; such a line must never become a through cut. */
export const USUAL_KISS_NAME = 'PerfCutContour';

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
