import { closeSync, linkSync, mkdirSync, openSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';

/** Makes a file appear whole under its name: the application takes a file that exists for a finished one. */
export function writeWhole(path: string, content: Uint8Array): void {
  withTemporary(path, content, (temporary) => renameSync(temporary, path));
}

/** The same, but leaves alone what has the name already; then it answers false. */
export function writeIfFree(path: string, content: Uint8Array): boolean {
  return withTemporary(path, content, (temporary) => {
    try {
      linkSync(temporary, path);
      return true;
    } catch (error) {
      if (isTaken(error)) return false;
    }
    // Memory sticks and some network folders know no second name for a file: there the name is reserved first.
    try {
      closeSync(openSync(path, 'wx'));
    } catch (error) {
      if (isTaken(error)) return false;
      throw error;
    }
    renameSync(temporary, path);
    return true;
  });
}

const isTaken = (error: unknown) => (error as NodeJS.ErrnoException).code === 'EEXIST';

function withTemporary<Result>(path: string, content: Uint8Array, use: (temporary: string) => Result): Result {
  const temporary = `${path}.${process.pid}.tmp`;
  mkdirSync(dirname(path), { recursive: true });
  try {
    writeFileSync(temporary, content);
    return use(temporary);
  } finally {
    rmSync(temporary, { force: true });
  }
}
