import { readFileSync } from 'node:fs';
import type { PdfWriter } from './PdfWriter.ts';
import { type PdfDictionary, textString } from './values.ts';

const COMPONENTS: Record<string, number> = { GRAY: 1, 'RGB ': 3, CMYK: 4 };

/** Says for which press a PDF is made, with the press's colour profile inside. */
export function outputIntent(
  writer: PdfWriter,
  { path, description = 'Custom' }: { path: string; description?: string },
): PdfDictionary {
  const profile = readFileSync(path);
  const space = profile.toString('latin1', 16, 20);
  const components = COMPONENTS[space];
  if (!components) throw new Error(`${path} is no colour profile of a press`);
  return {
    Type: '/OutputIntent',
    S: '/GTS_PDFX',
    OutputConditionIdentifier: textString(description),
    Info: textString(description),
    DestOutputProfile: writer.addStream({ N: components }, profile),
  };
}
