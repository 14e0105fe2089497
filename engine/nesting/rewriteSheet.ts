import { finishSheet, type Sheet } from '../pdf/finishSheet.ts';
import { withPdf } from '../pdf/openPdf.ts';
import { addProfile } from '../pdf/outputIntent.ts';
import { PageCopier, type ReadSheet } from '../pdf/PageCopier.ts';
import { PdfWriter } from '../pdf/PdfWriter.ts';
import { SheetLayers } from '../pdf/SheetLayers.ts';
import { rememberCutNames, rememberedCutNames } from './cutLineNames.ts';

export interface Rewriting {
  input: string;
  /** May be the same file. */
  output: string;
  /** Picks the names by which cut lines are known, given those that the sheet remembers. */
  cutNames(remembered: string[]): string[];
  /** The colour profile of RGB values where the sheet names none. */
  rgbProfilePath?: string;
}

/** Writes a nested sheet anew with its cut lines taken out; `arrange` says what the new one shows. */
export function rewriteSheet(
  { input, output, cutNames, rgbProfilePath }: Rewriting,
  arrange: (sheet: ReadSheet, layers: SheetLayers) => Omit<Sheet, 'width' | 'height' | 'catalog'>,
): void {
  const writer = new PdfWriter(output);
  try {
    const layers = new SheetLayers(writer);
    const rgbProfile = rgbProfilePath ? addProfile(writer, rgbProfilePath) : undefined;
    // The input is closed before the output takes its place.
    const { names, sheet } = withPdf(input, (pdf) => {
      const names = cutNames(rememberedCutNames(pdf));
      return { names, sheet: new PageCopier(writer, pdf, { layers, cutLineNames: names, rgbProfile }).readSheet() };
    });
    const { width, height, missingFonts } = sheet;
    finishSheet(writer, { width, height, missingFonts, ...arrange(sheet, layers), catalog: rememberCutNames(names) });
  } catch (error) {
    writer.discard();
    throw error;
  }
}
