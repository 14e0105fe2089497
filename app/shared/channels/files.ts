import type { PathArgument } from '../pathArgument.ts';

export interface DirectoryEntry {
  name: string;
  path: string;
  isDirectory: boolean;
  size: number;
  /** ISO time. */
  modified: string;
}

export interface FileChannels {
  'fs:readDirectory': (folder: string) => DirectoryEntry[];
  'fs:readDir': (folder: string) => string[];
  /** Without an encoding: UTF-8 text, and nothing for an empty path. */
  'fs:readFile': (file: PathArgument, encoding?: string) => string | undefined;
  /** One character for each byte. */
  'fs:readFileBinary': (file: PathArgument) => string;
  'fs:readFileBase64': (file: PathArgument) => string;
  'fs:fileExists': (file: PathArgument) => boolean;
  'fs:fileStat': (file: PathArgument) => { size: number; mtimeMs: number };
  'fs:mkdir': (folder: string, options?: { recursive?: boolean }) => boolean;
  'fs:writeFile': (file: string, text: string) => { success: true; path: string };
  /** Base64 text, or a data address whose content counts. */
  'fs:saveFileBase64': (file: string, data: string) => boolean;
  'fs:rmDir': (folder: string) => boolean;
  'fs:getHomeDirectory': () => string;
  'fs:getUserDataPath': () => string;
  /** The title says which folder is wanted. */
  'fs:openDialog': (title?: string) => string | null;
  'fs:openPdfDialog': () => string[];
  'fs:openFile': (file: string) => void;
  'fs:showInFolder': (file: string) => void;
  'fs:downloadFile': (source: string, name?: string, kind?: string) => { ok: true; savedPath: string } | { ok: false };
}

/** Answered on the page's own side: the browser reads the file, which can be larger than any message. */
export interface BrowserFileChannels {
  'fs:readFileArrayBuffer': (file: PathArgument) => ArrayBuffer;
}
