import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { appendToLog } from '../../node/logFile.ts';
import { runtime } from '../../node/runtime.ts';

/** A log file in the user data folder that grows by one dated line a call. */
export function debugLog(fileName: string): (text: string) => void {
  let path: string | undefined;
  return (text) => {
    path ??= join(userDataFolder(), fileName);
    appendToLog(path, `[${new Date().toISOString()}] ${text}\n`);
  };
}

/** Has a log begin anew. */
export function removeDebugLog(fileName: string): void {
  try {
    rmSync(join(userDataFolder(), fileName), { force: true });
  } catch {
    // Somebody reads it: it goes on.
  }
}

function userDataFolder(): string {
  try {
    return runtime().userDataDir;
  } catch {
    return process.cwd();
  }
}
