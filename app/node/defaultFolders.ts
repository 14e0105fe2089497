import { homedir } from 'node:os';
import { join, win32 } from 'node:path';

/** Where output goes that the user has chosen no folder for: on the system drive of Windows, else in the user's home. */
export function defaultOutputFolder(name: string): string {
  return process.platform === 'win32'
    ? win32.join('C:\\moxtrel_output', name)
    : join(homedir(), 'moxtrel_output', name);
}
