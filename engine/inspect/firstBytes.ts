import type { FileHandle } from 'node:fs/promises';
import type { Finding } from '../../app/shared/intake/inspectCommand.ts';
import { versionsIn } from './illustrator.ts';

const HEAD = 4096;
const CHUNK = 1024 * 1024;

/** Programs may write something before the mark, but not much. */
const PDF_MARK_WITHIN = 1024;

/** What can be told of a file that is no PDF at all; nothing when it begins like one. */
export async function checkFirstBytes(file: FileHandle, size: number): Promise<Finding | undefined> {
  const head = Buffer.alloc(Math.min(HEAD, size));
  await file.read(head, 0, head.length, 0);
  if (head.subarray(0, PDF_MARK_WITHIN).includes('%PDF-')) return undefined;
  const text = head.toString('latin1');
  if (/^.{0,64}%!PS-Adobe/s.test(text) && /Adobe Illustrator/.test(text)) {
    const { creator_version, format_version } = versionsIn(text);
    return { code: 'ai_legacy_format', level: 'danger', creator_version: creator_version ?? format_version };
  }
  return { code: 'not_pdf', level: 'danger', zero_filled: await isZeroFilled(file, size), size };
}

/** What an upload that was broken off leaves. */
async function isZeroFilled(file: FileHandle, size: number): Promise<boolean> {
  const chunk = Buffer.alloc(CHUNK);
  const zeros = Buffer.alloc(CHUNK);
  for (let at = 0; at < size; at += CHUNK) {
    const { bytesRead: length } = await file.read(chunk, 0, CHUNK, at);
    if (!chunk.subarray(0, length).equals(zeros.subarray(0, length))) return false;
  }
  return true;
}
