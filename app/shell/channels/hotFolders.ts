import { randomInt } from 'node:crypto';
import { stat, writeFile } from 'node:fs/promises';
import { basename, join, parse } from 'node:path';
import { copyBeside } from '../../node/deliverFile.ts';
import { makeFolder } from '../../node/files.ts';
import type { HotFolderService } from '../../service/hotfolder/HotFolderService.ts';
import { workFolderPath, workFolders } from '../../service/settings/workFolders.ts';
import type { DroppedFile, HotFolderChannels, HotFolderProduct, WatcherOutcome } from '../../shared/channels/index.ts';
import { COPY_NOTES, copyNote } from '../../shared/copyNote.ts';
import { messageOf } from '../../shared/errors.ts';
import { nameInHotFolder } from '../../shared/hotFolder.ts';
import { fitFileName } from '../../shared/intake/cleanNames.ts';
import type { Answers } from '../ChannelDesk.ts';
import type { ShellContext } from '../context.ts';
import { isSilent } from '../hotFolderWatchers.ts';
import { present } from '../outcome.ts';

const SETTINGS_KEYS = {
  keyring: 'hotfolder',
  sticker: 'hotfolder-sticker',
  sheet: 'hotfolder-sheet',
} as const satisfies Record<HotFolderProduct, string>;

const PDF = /\.pdf$/i;
const IMAGE = /\.(jpe?g|png|webp|tiff?|bmp)$/i;

/** Starting and stopping the watchers, and files dropped onto the window. */
export function hotFolderAnswers(shell: ShellContext): Answers<HotFolderChannels> {
  const { services, stage } = shell;

  const answering = async (
    work: (hotFolders: HotFolderService) => Promise<WatcherOutcome>,
  ): Promise<WatcherOutcome> => {
    try {
      return await work(present(services.get('hotfolder'), 'The hot-folder service'));
    } catch (error) {
      return { success: false, error: messageOf(error) };
    }
  };

  return {
    'hotfolder:start': ({ hotFolderPath }) =>
      answering((folders) => folders.startHotFolderWatcher(stage.mainWindow, hotFolderPath)),
    'hotfolder:startSticker': ({ hotFolderPath }) =>
      answering((folders) => folders.startStickerHotFolderWatcher(stage.mainWindow, hotFolderPath)),
    'hotfolder:startSheet': ({ hotFolderPath }) =>
      answering((folders) => folders.startSheetHotFolderWatcher(stage.mainWindow, hotFolderPath)),
    'hotfolder:stop': () => answering((folders) => folders.stopHotFolderWatcher()),
    'hotfolder:stopSticker': () => answering((folders) => folders.stopStickerHotFolderWatcher()),
    'hotfolder:stopSheet': () => answering((folders) => folders.stopSheetHotFolderWatcher()),

    'hotfolder:dropFiles': async (files, { productType = 'keyring' } = {}) => {
      try {
        return await dropFiles(shell, files, productType);
      } catch (error) {
        return { success: false, error: messageOf(error) };
      }
    },
  };
}

async function dropFiles({ translation, ...shell }: ShellContext, files: string[], product: HotFolderProduct) {
  const settings = await shell.waitForSettingsService();
  const key = SETTINGS_KEYS[product] ?? SETTINGS_KEYS.keyring;
  const record = await settings.loadSettings(key);
  if (!record?.hotFolderPath) return { success: false as const, error: translation.t('main.hotfolderNotSet') };
  if (await isSilent(record.hotFolderPath))
    return { success: false as const, error: translation.t('folderFault.away') };

  const copyNotes = join(workFolderPath(workFolders[key]), COPY_NOTES);
  for (const folder of [record.hotFolderPath, copyNotes]) await makeFolder(folder);
  const results: DroppedFile[] = [];
  for (const file of files) {
    const name = basename(file);
    if (PDF.test(name) || (product === 'sticker' && IMAGE.test(name))) {
      results.push(await drop(file, record.hotFolderPath, copyNotes));
    } else {
      const reason = product === 'sticker' ? 'main.unsupportedFormat' : 'main.pdfOnly';
      results.push({ file: name, success: false, error: translation.t(reason) });
    }
  }
  return { success: true as const, results };
}

async function drop(file: string, hotFolder: string, copyNotes: string): Promise<DroppedFile> {
  try {
    const name = await copyBeside(file, hotFolder, namesFor(nameInHotFolder(basename(file))));
    await noteCopy(join(hotFolder, name), join(copyNotes, name));
    return { file: name, success: true };
  } catch (error) {
    const code = (error as NodeJS.ErrnoException).code;
    return { file: basename(file), success: false, error: code ?? messageOf(error) };
  }
}

/** Without a note the watcher still takes the file, only later. */
async function noteCopy(copy: string, note: string): Promise<void> {
  await stat(copy)
    .then((file) => writeFile(note, copyNote(file)))
    .catch((error) => console.warn(`[Shell] A dropped file may take longer to come in: ${messageOf(error)}`));
}

/** The file's own name, then names that nobody else is likely to have. */
function* namesFor(name: string): Generator<string> {
  yield name;
  const { name: stem, ext } = parse(fitFileName(name));
  for (let tries = 0; tries < 20; tries += 1) {
    yield `${stem}_${Date.now().toString(36)}${randomInt(10_000).toString(36)}${ext}`;
  }
}
