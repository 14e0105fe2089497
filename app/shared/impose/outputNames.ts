/** Names of imposed files, as the preset's pattern says. */

import { cutText, nameLength } from '../intake/cleanNames.ts';

/** They all stand for the name of the book's own file. */
export const NAME_TOKENS = ['{원래 이름}', '{원래이름}', '{name}', '{元の名前}'] as const;
export const BAD_CHARS = /[<>:"/\\|?*\u0000-\u001f]/g;
const LONGEST_NAME = 180;
/** Of the 255 that systems store, the rest is for a number and for what an unfinished copy is called. */
const LONGEST_COPY_NAME = 240;

export function outputFileName(
  pattern: string | null | undefined,
  sourceName: string | null | undefined,
  presetName = '',
  now = new Date(),
): string {
  const stem = withoutPdf(sourceName || 'file');
  const twoDigits = (number: number) => String(number).padStart(2, '0');
  const date = `${now.getFullYear()}${twoDigits(now.getMonth() + 1)}${twoDigits(now.getDate())}`;
  const named = NAME_TOKENS.reduce((text, token) => text.replaceAll(token, () => stem), pattern || '{name}')
    .replaceAll('{preset}', () => presetName)
    .replaceAll('{date}', date);
  const name =
    named
      .replace(BAD_CHARS, '_')
      .replace(/[. ]+$/, '')
      .trim() || stem.replace(BAD_CHARS, '_');
  return `${cutText(name, { length: LONGEST_NAME })}.pdf`;
}

/** A single sheet keeps its name, unless no copy of it could be made. */
export function copyName(fileName: string): string {
  const length = LONGEST_COPY_NAME - '.pdf'.length;
  return nameLength(fileName) > LONGEST_COPY_NAME ? `${cutText(withoutPdf(fileName), { length })}.pdf` : fileName;
}

export function withoutPdf(name: string): string {
  return name.replace(/\.pdf$/i, '');
}
