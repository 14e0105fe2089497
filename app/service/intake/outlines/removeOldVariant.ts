import { lstat, rm } from 'node:fs/promises';
import { basename, dirname } from 'node:path';
import { comparable } from '../../../node/paths.ts';
import { messageOf } from '../../../shared/errors.ts';
import { outlineNameVariant } from '../../../shared/intake/madeNames.ts';
import type { IntakeCore } from '../IntakeCore.ts';
import type { OutlinedFile } from './OutlineQueue.ts';

/**
 * A file that is outlined again may have pages with text for the first time, or no more: then its copy has another name,
 * and the earlier one would lie beside it. Only the file that the results name goes, and only as it was made.
 */
export async function removeOldVariant(
  { results, logger }: IntakeCore,
  { resultKey, fileName }: OutlinedFile,
  dest: string,
): Promise<boolean> {
  const record = await results.load(resultKey);
  const { path, sizeOut } = record?.files[fileName]?.jobs.outline?.summary ?? {};
  if (typeof path !== 'string' || comparable(dirname(path)) !== comparable(dirname(dest))) return false;
  if (!outlineNameVariant(basename(path), basename(dest))) return false;
  try {
    const old = await lstat(path);
    if (!old.isFile() || old.size !== sizeOut) return false;
    await rm(path);
    logger.log('[R2Service] 아웃라인 사본 이름이 바뀌어 옛 사본을 지움(QK 기록 확인)');
    return true;
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') {
      logger.warn('[R2Service] 옛 아웃라인 사본을 지우지 못함:', messageOf(error));
    }
    return false;
  }
}
