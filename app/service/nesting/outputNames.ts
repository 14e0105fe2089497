import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { fileExists, readFolder } from '../../node/files.ts';
import type { OutputHint } from '../../shared/nest/nestingResult.ts';
import { optionsOfProduct } from '../settings/optionsOfProduct.ts';

/** Every confirmed sheet gets a numbered folder of its own: `<output>/2026/02/12/003/k_260212_003.pdf`. */

/** The engine writes both beside `nested.pdf` when print and cut are separate. */
export const CUT_PDF_NAME = 'nested_cut.pdf';
export const CUT_PREVIEW_NAME = 'nested_cut_preview.svg';

export interface OutputTarget {
  yyyy: string;
  yy: string;
  mm: string;
  dd: string;
  /** YYYYMMDD. */
  dateKey: string;
  dateDirPath: string;
  seqNum: number;
  /** With three digits at least. */
  seqStr: string;
}

/** Where confirmed sheets go. */
export async function outputBase(workFolder: string, productType = ''): Promise<string> {
  const { nestingOutputPath } = await optionsOfProduct(productType);
  return nestingOutputPath || join(workFolder, 'output');
}

/** `k` for keyrings, `s` for stickers. */
export function outputPdfNames(
  sheet: { prefix: string; hasCutPdf: boolean } & Pick<OutputTarget, 'yy' | 'mm' | 'dd' | 'seqStr'>,
): { print: string; cut: string | null } {
  const { prefix, yy, mm, dd, seqStr, hasCutPdf } = sheet;
  const name = `${prefix}_${yy}${mm}${dd}_${seqStr}`;
  return hasCutPdf ? { print: `${name}_print.pdf`, cut: `${name}_cut.pdf` } : { print: `${name}.pdf`, cut: null };
}

/** The folders of a day, as output folders are divided. */
export function dayOf(date: Date): [yyyy: string, mm: string, dd: string] {
  return [String(date.getFullYear()), padded(date.getMonth() + 1, 2), padded(date.getDate(), 2)];
}

export async function nextSequence(dayFolder: string): Promise<number> {
  const entries = await readFolder(dayFolder).catch(() => []); // The first sheet of the day.
  const numbers = entries.filter((entry) => entry.isDirectory()).map(({ name }) => Number.parseInt(name, 10) || 0);
  return Math.max(0, ...numbers) + 1;
}

/** The next sheet's place. The hint's number is taken when it is of today and still free. */
export async function resolveOutputTarget(
  outputBase: string,
  { now = new Date(), hint = null }: { now?: Date; hint?: OutputHint | null } = {},
): Promise<OutputTarget> {
  const [yyyy, mm, dd] = dayOf(now);
  const dateKey = yyyy + mm + dd;
  const dateDirPath = join(outputBase, yyyy, mm, dd);
  const isFree =
    hint?.dateKey === dateKey &&
    Number.isSafeInteger(hint.seq) &&
    hint.seq > 0 &&
    !(await fileExists(join(dateDirPath, padded(hint.seq, 3))));
  const seqNum = isFree ? hint.seq : await nextSequence(dateDirPath);
  return { yyyy, yy: yyyy.slice(-2), mm, dd, dateKey, dateDirPath, seqNum, seqStr: padded(seqNum, 3) };
}

/** Makes the sheet's folder. When another sheet gets the number first, this one takes the next. */
export async function claimOutputFolder(
  outputBase: string,
  hint: OutputHint | null,
): Promise<OutputTarget & { folder: string }> {
  const target = await resolveOutputTarget(outputBase, { hint });
  await mkdir(target.dateDirPath, { recursive: true });
  let { seqNum } = target;
  for (;;) {
    const seqStr = padded(seqNum, 3);
    const folder = join(target.dateDirPath, seqStr);
    try {
      await mkdir(folder);
      return { ...target, seqNum, seqStr, folder };
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error;
      // A file can have the number too, and counts for nothing in the search for the next.
      seqNum = Math.max(seqNum + 1, await nextSequence(target.dateDirPath));
    }
  }
}

function padded(number: number, digits: number): string {
  return String(number).padStart(digits, '0');
}
