import { renameSync } from 'node:fs';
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

/** Has a log begin anew. That of the run before stays beside it: it may tell why that run came to its end. */
export function renewDebugLog(fileName: string): void {
  const path = join(userDataFolder(), fileName);
  try {
    renameSync(path, `${path}.1`);
  } catch {
    // There is none yet, or somebody reads it: it goes on.
  }
}

function userDataFolder(): string {
  try {
    return runtime().userDataDir;
  } catch {
    return process.cwd();
  }
}
