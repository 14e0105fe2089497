import { mkdir } from 'node:fs/promises';
import { dirname } from 'node:path';
import { readText, renameWhenFree, replaceFile } from './files.ts';

const PIECE_LENGTH = 100_000;

/**
 * What stands in the file; null when there is none. One that holds no record any more is set aside, so that a new one can
 * take its place. A file that is there and can't be read fails: whoever took it for missing would write over it.
 */
export async function readRecord<T>(path: string, isRecord: (value: unknown) => value is T): Promise<T | null> {
  const text = await readText(path);
  if (text === null) return null;
  try {
    const value: unknown = JSON.parse(text);
    if (isRecord(value)) return value;
  } catch {
    // Cut off or overwritten: no record either.
  }
  await renameWhenFree(path, `${path}.unreadable-${Date.now()}`);
  return null;
}

/** Gives the length of the text. The record must stay as it is until then. */
export async function writeRecord(path: string, record: object): Promise<number> {
  await mkdir(dirname(path), { recursive: true });
  let length = 0;
  const counted = function* () {
    for (const piece of piecesOf(record)) {
      length += piece.length;
      yield piece;
    }
  };
  await replaceFile(path, counted());
  return length;
}

/** The indented text, a piece at a time: that of a thousand files at once would keep the process busy. */
function* piecesOf(record: object): Generator<string> {
  let piece = '';
  for (const text of entriesOf(record)) {
    piece += text;
    if (piece.length < PIECE_LENGTH) continue;
    yield piece;
    piece = '';
  }
  yield piece;
}

/** What `JSON.stringify(value, null, 1)` gives, entry by entry, those of its maps too. */
function* entriesOf(value: object, lineStart = '\n'): Generator<string> {
  let before = '{';
  for (const [name, entry] of Object.entries(value)) {
    if (entry === undefined) continue;
    yield `${before}${lineStart} ${JSON.stringify(name)}: `;
    const isMap = typeof entry === 'object' && entry !== null && !Array.isArray(entry);
    if (isMap && lineStart === '\n') yield* entriesOf(entry, '\n ');
    else yield JSON.stringify(entry, null, 1).replaceAll('\n', `${lineStart} `);
    before = ',';
  }
  yield before === '{' ? '{}' : `${lineStart}}`;
}
