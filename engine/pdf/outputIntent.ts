import { readWhenFree } from '../../app/node/filesNow.ts';
import type { PdfWriter } from './PdfWriter.ts';
import { type PdfDictionary, type Reference, textString } from './values.ts';

const COMPONENTS: Record<string, number> = { GRAY: 1, 'RGB ': 3, CMYK: 4 };

/** The colour profile of a press. */
export interface Press {
  path: string;
  description?: string;
}

/** Says for which press a PDF is made, with the press's colour profile inside. */
export function outputIntent(writer: PdfWriter, { path, description = 'Custom' }: Press): PdfDictionary {
  return {
    Type: '/OutputIntent',
    S: '/GTS_PDFX',
    OutputConditionIdentifier: textString(description),
    Info: textString(description),
    DestOutputProfile: addProfile(writer, path),
  };
}

export function addProfile(writer: PdfWriter, path: string): Reference {
  const profile = readWhenFree(path);
  const components = COMPONENTS[profile.toString('latin1', 16, 20)];
  if (!components) throw new Error(`${path} is no colour profile for output`);
  return writer.addStream({ N: components }, profile);
}
