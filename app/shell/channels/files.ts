import { mkdir, readdir, rm, stat } from 'node:fs/promises';
import { basename, dirname, extname, join, parse } from 'node:path';
import { FacilityUnavailable } from '../../host/index.ts';
import { askFolder } from '../../node/askFolder.ts';
import { copyOver } from '../../node/deliverFile.ts';
import { fileExists, makeFolder, readFolder, readWhenFree, replaceFile } from '../../node/files.ts';
import type { DirectoryEntry, FileChannels } from '../../shared/channels/index.ts';
import { messageOf } from '../../shared/errors.ts';
import { pathOf } from '../../shared/pathArgument.ts';
import type { Answers } from '../ChannelDesk.ts';
import type { ShellContext } from '../context.ts';

/** The window's access to files, folders and file dialogs. */
export function fileAnswers({ host, runtime, translation }: ShellContext): Answers<FileChannels> {
  /** The window shows the reason for a failure, so it tells the user what to do. */
  const asked = async <T>(choice: Promise<T>): Promise<T> => {
    try {
      return await choice;
    } catch (error) {
      throw error instanceof FacilityUnavailable ? new Error(translation.t('main.dialog.missing')) : error;
    }
  };
  return {
    'fs:readDirectory': (folder) => explained('Failed to read directory', entriesOf(folder)),
    'fs:readDir': (folder) => explained('Failed to read directory', readdir(folder)),
    'fs:readFile': async (file, encoding) => {
      const path = pathOf(file);
      const wanted = typeof file === 'object' ? file?.encoding : encoding;
      if (!wanted && !path) return undefined;
      return (await readWhenFree(path)).toString((wanted || 'utf8') as BufferEncoding);
    },
    'fs:readFileBinary': async (file) => (await readWhenFree(pathOf(file))).toString('latin1'),
    'fs:readFileBase64': async (file) => (await readWhenFree(pathOf(file))).toString('base64'),
    'fs:fileExists': (file) => fileExists(pathOf(file)),
    'fs:fileStat': async (file) => {
      const { size, mtimeMs } = await stat(pathOf(file));
      return { size, mtimeMs };
    },

    'fs:mkdir': async (folder, options = { recursive: true }) => {
      await askFolder(folder, () => mkdir(folder, options));
      return true;
    },
    'fs:writeFile': async (path, text) => {
      await explained('Failed to write file', replaceFile(path, text));
      return { success: true, path };
    },
    'fs:saveFileBase64': async (path, data) => {
      if (!path) throw new Error('filePath required');
      await makeFolder(dirname(path));
      const isDataAddress = typeof data === 'string' && data.startsWith('data:');
      const base64 = isDataAddress ? (data.split(',', 2)[1] ?? '') : data;
      await replaceFile(path, Buffer.from(base64, 'base64'));
      return true;
    },
    'fs:rmDir': async (folder) => {
      // A preview or a size may just be written there, and the folder is not empty in the end.
      await rm(folder, { recursive: true, force: true, maxRetries: 5 });
      return true;
    },

    'fs:getHomeDirectory': () => host.desktop.homeDir,
    'fs:getUserDataPath': () => runtime.userDataDir,
    'fs:openDialog': (title) => asked(host.dialogs.openFolder(typeof title === 'string' ? { title } : {})),
    'fs:openPdfDialog': () =>
      asked(host.dialogs.openFiles({ multiple: true, filters: [{ name: 'PDF', extensions: ['pdf'] }] })),
    // The system shows its own message when it can't open a file.
    'fs:openFile': async (path) => {
      await host.desktop.openPath(path);
    },
    'fs:showInFolder': (path) => host.desktop.showInFolder(path),

    'fs:downloadFile': async (source, name, kind) => {
      const defaultPath = join(host.desktop.downloadsDir, suggestedName(name || basename(source), kind));
      const filter =
        kind === 'pdf'
          ? { name: translation.t('main.dialog.pdfFilter'), extensions: ['pdf'] }
          : { name: translation.t('main.dialog.imageFilter'), extensions: ['png', 'jpg', 'jpeg', 'bmp', 'tiff'] };
      const savedPath = await asked(host.dialogs.saveFile({ defaultPath, filters: [filter] }));
      if (!savedPath) return { ok: false };
      await copyOver(source, savedPath);
      return { ok: true, savedPath };
    },
  };
}

async function entriesOf(folder: string): Promise<DirectoryEntry[]> {
  const entries = await readFolder(folder);
  const described = await Promise.all(
    entries.map(async (entry) => {
      const path = join(folder, entry.name);
      // An entry can vanish while the folder is read, or be a link to nowhere.
      const status = await stat(path).catch(() => null);
      if (!status) return [];
      const { size, mtime } = status;
      return [{ name: entry.name, path, isDirectory: entry.isDirectory(), size, modified: mtime.toISOString() }];
    }),
  );
  return described.flat();
}

/** Under which name a result is offered for saving. */
export function suggestedName(name: string, kind: string | undefined): string {
  const { name: stem } = parse(name);
  if (kind === 'rembg') return `${stem}_removed${extname(name) || '.png'}`;
  if (kind === 'pdf' && extname(name).toLowerCase() !== '.pdf') return `${stem}.pdf`;
  return name;
}

async function explained<T>(what: string, answer: Promise<T>): Promise<T> {
  try {
    return await answer;
  } catch (error) {
    throw new Error(`${what}: ${messageOf(error)}`);
  }
}
