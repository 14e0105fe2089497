import type { Stats } from 'node:fs';
import { stat } from 'node:fs/promises';
import type { InputFile } from '../../../shared/impose/imposeJobs.ts';
import { fileSha256 } from '../../base/fileSha256.ts';

/** Null while somebody writes it. */
export async function readInputFile(path: string): Promise<InputFile | null> {
  const before = await stat(path);
  const { hash } = await fileSha256(path);
  const { size, mtimeMs, ctimeMs } = await stat(path);
  const file = { hash, size, mtimeMs, ctimeMs };
  return isUntouched(before, file) ? file : null;
}

/** Copies often bring the time of their original along, so what the system notes of its own accord counts, too. */
export function isUntouched(now: Stats, { size, mtimeMs, ctimeMs }: InputFile): boolean {
  return now.size === size && now.mtimeMs === mtimeMs && now.ctimeMs === ctimeMs;
}
