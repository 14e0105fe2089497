import type { OutlinePathStatus } from '../../../../../shared/channels/index.ts';
import { t } from '../../../../i18nRenderer.ts';
import { choose } from '../../../../widgets/choose.ts';
import { html } from '../../../../widgets/markup.ts';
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
      const answer = await ask(title, path, t('intakeSettings.printCopyMissingBody'), {
        save: t('intakeSettings.printCopySaveAnyway'),
        create: t('intakeSettings.printCopyCreate'),
      });
      if (answer === 'create') return create(path);
      return answer === 'save' ? null : {};
    }
    case 'error': {
      const title = t(`intakeSettings.${folder}UnreachableTitle`);
      const body = t('intakeSettings.printCopyUnreachableBody', { why: copyErrorText(found.error) });
      const answer = await ask(title, path, body, { save: t('intakeSettings.printCopySaveAnyway') });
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

/** About a folder that can't be used as it is. */
function ask<Answer extends string>(
  title: string,
  path: string,
  body: string,
  answers: Readonly<Record<Answer, string>>,
) {
  return choose({
    id: 'stgIntakeFolderQuestion',
    title,
    body: html`<code class="lines">${path}</code><p class="lines">${body}</p>`,
    answers,
    cancel: t('intakeSettings.cancel'),
  });
}
