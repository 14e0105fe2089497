import { appendFileSync } from 'node:fs';
import { join } from 'node:path';
import { runtime } from '../../node/runtime.ts';

/** A log file in the user data folder that grows by one dated line a call. */
export function debugLog(fileName: string): (text: string) => void {
  let path: string | undefined;
  return (text) => {
    path ??= join(userDataFolder(), fileName);
    try {
      appendFileSync(path, `[${new Date().toISOString()}] ${text}\n`);
    } catch {
      // A full disk must not stop the work that is being logged.
    }
  };
}

function userDataFolder(): string {
  try {
    return runtime().userDataDir;
  } catch {
    return process.cwd();
  }
}
