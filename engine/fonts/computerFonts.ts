import { closeSync, existsSync, openSync, readdirSync, readFileSync, readSync, statSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { writeWhole } from '../../app/node/filesNow.ts';
import { mayBeEmbedded } from './FontFile.ts';

/** One face of a font that is installed on this computer. */
export interface ComputerFont {
  path: string;
  /** Its place in a collection. */
  face: number;
  /** As `plainName` writes them. */
  names: string[];
  mayBeEmbedded: boolean;
}

/** What the cache says of a file, for as long as it stays the same. */
interface ListedFile {
  size: number;
  changed: number;
  faces: Omit<ComputerFont, 'path'>[];
}

interface Cache {
  version: number;
  files: Record<string, ListedFile>;
}

const VERSION = 1;

interface FontList {
  fonts: ComputerFont[];
  /** Not when the time was over before. */
  isComplete: boolean;
}

/** Lists this computer's fonts, and reads only files that are new since the last time. */
export function listComputerFonts(cachePath: string, hasTime: () => boolean, folders = fontFolders()): FontList {
  const known = readCache(cachePath);
  const files: Record<string, ListedFile> = {};
  let isComplete = true;
  let isNew = false;
  for (const path of folders.flatMap(fontFilesIn)) {
    const { size, mtimeMs: changed } = statSync(path, { throwIfNoEntry: false }) ?? { size: 0, mtimeMs: 0 };
    const listed = known[path];
    if (listed?.size === size && listed.changed === changed) {
      files[path] = listed;
    } else if (hasTime()) {
      files[path] = { size, changed, faces: readFaces(path) };
      isNew = true;
    } else {
      isComplete = false;
    }
  }
  if (isNew || Object.keys(known).length !== Object.keys(files).length) {
    try {
      writeWhole(cachePath, Buffer.from(JSON.stringify({ version: VERSION, files } satisfies Cache)));
    } catch (error) {
      console.error(error); // The next run reads all fonts again.
    }
  }
  const fonts = Object.entries(files).flatMap(([path, { faces }]) => faces.map((face) => ({ path, ...face })));
  return { fonts, isComplete };
}

/** "Arial,Bold", "Arial Bold" and "Arial-Bold" are the same font. */
export const plainName = (name: string) =>
  name
    .normalize('NFC')
    .toLowerCase()
    .replace(/[\s,_-]+/g, '');

function readCache(path: string): Record<string, ListedFile> {
  try {
    const cache = JSON.parse(readFileSync(path, 'utf8')) as Cache;
    return cache.version === VERSION ? cache.files : {};
  } catch {
    return {}; // There is none yet, or it is damaged: it is made anew.
  }
}

function fontFolders(): string[] {
  const home = homedir();
  // Threads know the variables of Windows only by their exact letters.
  const { SystemRoot = 'C:\\Windows', LOCALAPPDATA = join(home, 'AppData/Local'), XDG_DATA_HOME } = process.env;
  switch (process.platform) {
    case 'win32':
      return [join(SystemRoot, 'Fonts'), join(LOCALAPPDATA, 'Microsoft/Windows/Fonts')];
    case 'darwin':
      return ['/System/Library/Fonts', '/Library/Fonts', join(home, 'Library/Fonts')];
    default:
      return [
        '/usr/share/fonts',
        '/usr/local/share/fonts',
        join(XDG_DATA_HOME || join(home, '.local/share'), 'fonts'),
        join(home, '.fonts'),
      ];
  }
}

function fontFilesIn(folder: string): string[] {
  if (!existsSync(folder)) return [];
  const files = readdirSync(folder, { recursive: true }).map(String);
  return files.filter((file) => /\.(ttf|ttc|otf|otc)$/i.test(file)).map((file) => join(folder, file));
}

function readFaces(path: string): ListedFile['faces'] {
  let file: number | undefined;
  try {
    file = openSync(path, 'r');
    const read = readerOf(file);
    const start = read(0, 12);
    if (start.toString('latin1', 0, 4) !== 'ttcf') return [readFace(read, 0, 0)];
    const faces = start.readUInt32BE(8);
    const places = read(12, 4 * faces);
    return Array.from({ length: faces }, (_, face) => readFace(read, places.readUInt32BE(4 * face), face));
  } catch {
    return []; // Damaged, or in use by another program: it is as good as not installed.
  } finally {
    if (file !== undefined) closeSync(file);
  }
}

type Read = (position: number, length: number) => Buffer;

function readerOf(file: number): Read {
  return (position, length) => {
    const data = Buffer.alloc(length);
    return data.subarray(0, readSync(file, data, 0, length, position));
  };
}

function readFace(read: Read, start: number, face: number): ListedFile['faces'][number] {
  const count = read(start, 12).readUInt16BE(4);
  const directory = read(start + 12, 16 * count);
  const table = (name: string) => {
    for (let at = 0; at < directory.length; at += 16) {
      if (directory.toString('latin1', at, at + 4) !== name) continue;
      return read(directory.readUInt32BE(at + 8), directory.readUInt32BE(at + 12));
    }
    return Buffer.alloc(0);
  };
  const names = readNames(table('name'));
  return { face, names: [...new Set(names.map(plainName))], mayBeEmbedded: mayBeEmbedded(table('OS/2')) };
}

const FAMILY = 1;
const STYLE = 2;
const FULL = 4;
const POSTSCRIPT = 6;

/** By which a document may call the face, in all languages that the font knows. */
function readNames(table: Buffer): string[] {
  const texts = table.readUInt16BE(4);
  const names: string[] = [];
  const families: string[] = [];
  let isPlain = false;
  for (let at = 6; at < 6 + 12 * table.readUInt16BE(2); at += 12) {
    const [platform, , , kind] = [0, 2, 4, 6].map((offset) => table.readUInt16BE(at + offset));
    const from = texts + table.readUInt16BE(at + 10);
    const bytes = Buffer.from(table.subarray(from, from + table.readUInt16BE(at + 8)));
    const text = platform === 1 || bytes.length % 2 ? bytes.toString('latin1') : bytes.swap16().toString('utf16le');
    if (kind === FULL || kind === POSTSCRIPT) names.push(text);
    else if (kind === FAMILY) families.push(text);
    else if (kind === STYLE) isPlain ||= /^(regular|normal|book|roman)$/i.test(text);
  }
  return isPlain ? [...names, ...families] : names;
}
