import type { OutlinePathStatus } from '../../../../../shared/channels/index.ts';
import { t } from '../../../../i18nRenderer.ts';
import { askAboutPath } from '../../common/folderQuestion.ts';
import { askAboutFolder } from '../askAboutFolder.ts';
import { copyErrorText } from '../copyErrorText.ts';

/** Folders that files are delivered to. The name begins the keys of the texts that differ. */
export type ExportFolder = 'printCopy' | 'impose' | 'outline';

/** Why a folder is not to be saved. Without a message the user wants to change it himself. */
export interface FolderFault {
  readonly message?: string;
}

/** What keeps a folder from being saved. One that is missing or out of reach may pass, if the user says so. */
export async function findFault(
  folder: ExportFolder,
  path: string,
  found: OutlinePathStatus,
): Promise<FolderFault | null> {
  switch (found.status) {
    case 'ok':
      return null;
    case 'not_dir':
      return { message: t(`intakeSettings.${folder}NotDir`) };
    case 'not_absolute':
      return { message: t(`intakeSettings.${folder}NotAbsolute`) };
    case 'conflict': {
      const what = t(`intakeSettings.outlineWhat_${found.key}`);
      return { message: t(`intakeSettings.outlineConflict_${found.relation}`, { what }) };
    }
    case 'missing': {
      const title = t(`intakeSettings.${folder}MissingTitle`);
      const answer = await askAboutPath({
        title,
        path,
        body: t('intakeSettings.printCopyMissingBody'),
        answers: { save: t('intakeSettings.printCopySaveAnyway'), create: t('intakeSettings.printCopyCreate') },
        cancel: t('intakeSettings.cancel'),
      });
      if (answer === 'create') return create(path);
      return answer === 'save' ? null : {};
    }
    case 'error': {
      const title = t(`intakeSettings.${folder}UnreachableTitle`);
      const body = t('intakeSettings.printCopyUnreachableBody', { why: copyErrorText(found.error) });
      const answers = { save: t('intakeSettings.printCopySaveAnyway') };
      const answer = await askAboutPath({ title, path, body, answers, cancel: t('intakeSettings.cancel') });
      return answer === 'save' ? null : {};
    }
  }
}

async function create(path: string): Promise<FolderFault | null> {
  const made = await askAboutFolder('intake:printCopyPath:create', path);
  if (made.status === 'ok') return null;
  const why = copyErrorText(made.status === 'error' ? made.error : made.status);
  return { message: t('intakeSettings.printCopyCreateFailed', { why }) };
}
