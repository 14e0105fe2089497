import { rename } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { messageOf } from '../../../shared/errors.ts';
import { pageSuffixName } from '../../../shared/intake/madeNames.ts';
import { uniqueIntakeName } from '../folders/freeNames.ts';
import type { IntakeCore } from '../IntakeCore.ts';
import { unlessBusy } from '../originals/putAside.ts';

/** Names a received file by its number of pages; answers its path. A file that can't be renamed keeps its name. */
export async function renameWithPages(
  core: IntakeCore,
  path: string,
  pages: number,
  /** Hears the new path before the file has it. */
  begins?: (path: string) => Promise<void>,
): Promise<string> {
  const [folder, name] = [dirname(path), basename(path)];
  const wanted = pageSuffixName(name, pages);
  if (wanted === name) return path;
  try {
    return await unlessBusy(() =>
      core.withFolderLock(folder, () =>
        core.withMoveLock(async () => {
          const target = join(folder, await uniqueIntakeName(folder, wanted, name));
          if (target === path) return path;
          await begins?.(target);
          await rename(path, target);
          return target;
        }),
      ),
    );
  } catch (error) {
    const code = (error as NodeJS.ErrnoException).code ?? messageOf(error);
    core.logger.warn('[R2Service] 페이지 수 접미사 이름 바꾸기 실패 — 받은 이름 그대로:', { file: path, code });
    return path;
  }
}
