import { spawn } from 'node:child_process';
import { dirname } from 'node:path';
import { runtime } from '../../node/runtime.ts';
import type { InstallerOptions } from './UpdateClient.ts';

/**
 * The one place that knows how installers are called: a program that waits for the application to end and
 * replaces it. `/S` keeps it from showing a window, `/RESTART` has it start the application afterwards.
 */
export function startInstaller(path: string, { silent, restart }: InstallerOptions): void {
  const args = [...(silent ? ['/S'] : []), ...(restart ? ['/RESTART'] : [])];
  // The application that it starts knows nothing of our options, but shall find the same data.
  const env = { ...process.env, QK_USER_DATA_DIR: runtime().userDataDir };
  spawn(path, args, { cwd: dirname(path), detached: true, stdio: 'ignore', env }).unref();
}
