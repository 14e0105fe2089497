import { defaultOutputFolder } from '../../../node/defaultFolders.ts';
import { runtime } from '../../../node/runtime.ts';
import { messageOf } from '../../../shared/errors.ts';
import { hotFolderOf } from '../../../shared/hotFolder.ts';
import { getCurrentLanguage } from '../../../shared/i18n/i18n.ts';
import { sanitizeFolderName } from '../../../shared/intake/cleanNames.ts';
import { directFolderNameFor } from '../../../shared/intake/directIntake.ts';
import type { CustomerIntakeSettings } from '../../../shared/settings/customerIntake.ts';
import { serviceRegistry } from '../../base/ServiceRegistry.ts';
import type { IntakeCore } from '../IntakeCore.ts';

/** Below it lie the batches that are put in by hand, also where customers' files go elsewhere. */
export function directBase({ savePath }: Pick<CustomerIntakeSettings, 'savePath'>): string {
  return savePath.trim() || defaultOutputFolder('intake');
}

/** The folder of a day that holds such batches. It keeps the name that it got first, whatever the language is later. */
export async function directFolderName(core: IntakeCore, settings: CustomerIntakeSettings): Promise<string> {
  let name = sanitizeFolderName(settings.directFolderName);
  if (name) return name;
  name = directFolderNameFor(getCurrentLanguage());
  try {
    await serviceRegistry.get('settings')?.changeSettings('customer_intake', (record) => {
      name = sanitizeFolderName(record?.directFolderName) || name;
      return { type: 'customer_intake', ...record, directFolderName: name };
    });
  } catch (error) {
    core.logger.warn('[R2Service] 직접 접수 폴더 이름 저장 실패:', messageOf(error));
  }
  return name;
}

const HOT_FOLDERS = [
  'hotfolder',
  'hotfolder-sheet',
  'hotfolder-jig',
  'hotfolder-sticker',
  'hotfolder-sticker-sheet',
] as const;

/** Folders whose files the application moves and deletes by itself: none of them is the user's to put in. */
export async function managedFolders(settings: CustomerIntakeSettings): Promise<string[]> {
  const hotFolders = await Promise.all(HOT_FOLDERS.map(stored));
  const imposition = await stored('impose_auto');
  return [
    settings.savePath,
    defaultOutputFolder('intake'),
    settings.outlinePath,
    settings.printCopyPath,
    settings.imposePath,
    ...hotFolders.map(hotFolderOf),
    imposition['folder'],
    imposition['singleFolder'],
    runtime().userDataDir,
  ]
    .map((folder) => String(folder ?? '').trim())
    .filter(Boolean);
}

async function stored(key: (typeof HOT_FOLDERS)[number] | 'impose_auto'): Promise<Readonly<Record<string, unknown>>> {
  const record = await serviceRegistry
    .get('settings')
    ?.loadSettings(key)
    .catch(() => null);
  return { ...record };
}
