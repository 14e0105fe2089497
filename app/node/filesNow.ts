import { linkSync, lstatSync, mkdirSync, readFileSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { isHeld, isMissing } from './fileFaults.ts';

// The steps of `files.ts` for whoever can't go on without their result: the engine, whose threads do one thing at a time,
// and the few places of the application that answer at once.

/** With its parents. Windows refuses that for a whole drive, which is there already. */
export function makeFolder(path: string): void {
  try {
    mkdirSync(path, { recursive: true });
  } catch (error) {
    if (!statSync(path, { throwIfNoEntry: false })?.isDirectory()) throw error;
  }
}

/** Virus scanners and backups hold a file for a moment: it is read when they are done. */
export function readWhenFree(path: string, longestPause = 500): Buffer {
  for (let pause = 10; ; pause *= 2) {
    try {
      return readFileSync(path);
    } catch (error) {
      if (isMissing(error) || pause > longestPause) throw error;
      sleep(pause);
    }
  }
}

/** Null when there is no such file. The whole application stands still meanwhile, so it waits less long. */
export function readTextNow(path: string): string | null {
  try {
    return readWhenFree(path, 50).toString();
  } catch (error) {
    if (isMissing(error)) return null;
    throw error;
  }
}

/** Makes a file appear whole under its name: the application takes a file that exists for a finished one. */
export function writeWhole(path: string, content: Uint8Array): void {
  withTemporary(path, content, (temporary) => renameWhenFree(temporary, path));
}

/** The same, but leaves alone what has the name already; then it answers false. */
export function writeIfFree(path: string, content: Uint8Array): boolean {
  return withTemporary(path, content, (temporary) => {
    try {
      linkSync(temporary, path);
      return true;
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === 'EEXIST') return false;
    }
    // Memory sticks and some network folders know no second name for a file.
    if (lstatSync(path, { throwIfNoEntry: false })) return false;
    renameWhenFree(temporary, path);
    return true;
  });
}

function withTemporary<Result>(path: string, content: Uint8Array, use: (temporary: string) => Result): Result {
  const temporary = `${path}.${process.pid}.tmp`;
  makeFolder(dirname(path));
  try {
    writeFileSync(temporary, content);
    return use(temporary);
  } finally {
    removeWhenFree(temporary);
  }
}

/** Moves or replaces a file as soon as nobody has it open any more. */
export function renameWhenFree(path: string, target: string): void {
  for (let pause = 10; ; pause *= 2) {
    try {
      renameSync(path, target);
      return;
    } catch (error) {
      if (!isHeld(error) || pause > 1000) throw error;
      sleep(pause);
    }
  }
}

function sleep(ms: number): void {
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, ms);
}

/** For a file that nobody needs any more. What is still open then stays: that makes no success a failure. */
export function removeWhenFree(path: string): void {
  try {
    // Node.js tries again only where it may remove folders, too.
    rmSync(path, { force: true, recursive: true, maxRetries: 5 });
  } catch {
    // Somebody holds it for longer.
  }
}
