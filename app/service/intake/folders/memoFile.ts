import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { readText, removeWhenFree, renameWhenFree } from '../../../node/files.ts';
import { messageOf } from '../../../shared/errors.ts';
import { intakeText } from '../../../shared/intake/announcement.ts';
import { submissionTime } from '../../../shared/intake/localTime.ts';
import type { IntakeCore } from '../IntakeCore.ts';
import { numberedName } from './freeNames.ts';

const MOST_CHARACTERS = 10_000;
const MOST_MEMOS = 100;

/** The customer's note as a text file that every editor shows well; empty when there is nothing to write. */
export function intakeMemoContent(memo: unknown): string {
  const text = intakeText(memo)
    .replace(/\r\n?/g, '\n')
    .replace(/(?![\t\n])\p{Cc}/gu, '')
    .trim();
  if (!text) return '';
  const characters = [...text];
  const shown =
    characters.length > MOST_CHARACTERS ? `${characters.slice(0, MOST_CHARACTERS).join('')}\n…(이하 생략)` : text;
  return `\uFEFF${shown.replaceAll('\n', '\r\n')}`;
}

/**
 * Writes the note that came with a submission into the customer's folder, once for all files of it. The path; null when
 * there is no note or it could not be written, which must not harm the download.
 */
export async function writeIntakeMemo(
  core: IntakeCore,
  targetDir: string,
  memo: unknown,
  submittedAt: string | null,
): Promise<string | null> {
  const content = intakeMemoContent(memo);
  if (!content) return null;
  const { hh, mi, ss } = submissionTime(submittedAt);
  const name = `_memo_${hh}${mi}${ss}.txt`;
  try {
    return await core.withMoveLock(async () => {
      await mkdir(targetDir, { recursive: true });
      for (let number = 0; number < MOST_MEMOS; number += 1) {
        const path = join(targetDir, numberedName(name, number));
        const there = await readText(path);
        if (there === null) await writeWhole(path, content);
        if (there === null || there === content) return path;
      }
      throw new Error('메모 파일 이름 후보 소진');
    });
  } catch (error) {
    core.logger.warn('[R2Service] customer_intake 메모 기록 실패(다운로드는 계속):', targetDir, messageOf(error));
    return null;
  }
}

/** What an application that is killed leaves of it, the next one takes away: it writes the same note. */
async function writeWhole(path: string, content: string): Promise<void> {
  const temporary = `${path}.tmp`;
  try {
    await writeFile(temporary, content, { flush: true });
    await renameWhenFree(temporary, path);
  } catch (error) {
    await removeWhenFree(temporary);
    throw error;
  }
}
