import type { Stats } from 'node:fs';
import { open, stat } from 'node:fs/promises';
import { fileSha256 } from '../../../node/fileSha256.ts';
import type { InputFile } from '../../../shared/impose/imposeJobs.ts';

/** Null while somebody writes it. */
export async function readInputFile(path: string): Promise<InputFile | null> {
  const before = await stat(path);
  const { hash } = await fileSha256(path);
  const { size, mtimeMs, ctimeMs } = await stat(path);
  const file = { hash, size, mtimeMs, ctimeMs };
  return isUntouched(before, file) ? file : null;
}

/** Readers look for the end of a PDF in as many bytes. */
const END_BYTES = 1024;

/** False for a PDF that was copied in part: its copy may have stopped, or only pause. */
export async function isComplete(path: string): Promise<boolean> {
  const file = await open(path);
  try {
    const { size } = await file.stat();
    const textAt = async (position: number) =>
      (await file.read(Buffer.alloc(END_BYTES), { position })).buffer.toString('latin1');
    return !(await textAt(0)).includes('%PDF-') || (await textAt(Math.max(0, size - END_BYTES))).includes('%%EOF');
  } finally {
    await file.close();
  }
}

/** Copies often bring the time of their original along, so what the system notes of its own accord counts, too. */
export function isUntouched(now: Stats, { size, mtimeMs, ctimeMs }: InputFile): boolean {
  return now.size === size && now.mtimeMs === mtimeMs && now.ctimeMs === ctimeMs;
}
