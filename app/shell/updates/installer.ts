import { spawn } from 'node:child_process';
import { dirname } from 'node:path';
import type { InstallerOptions } from './UpdateClient.ts';

/**
 * The one place that knows how installers are called: a program that waits for the application to end and
 * replaces it. `/S` keeps it from showing a window, `/RESTART` has it start the application afterwards.
 */
export function startInstaller(path: string, { silent, restart }: InstallerOptions): void {
  const args = [...(silent ? ['/S'] : []), ...(restart ? ['/RESTART'] : [])];
  spawn(path, args, { cwd: dirname(path), detached: true, stdio: 'ignore' }).unref();
}
