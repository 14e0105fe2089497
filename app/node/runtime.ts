import { homedir } from 'node:os';
import { join, resolve } from 'node:path';

/** Where this process runs from and where it keeps the user's data. */
export interface Runtime {
  /** True when the application runs from its installed form, false in a development run. */
  readonly isPackaged: boolean;
  readonly version: string;
  /** Holds the window's pages and the translation tables. */
  readonly appDir: string;
  /** Holds `assets` and the engine program's folder `python`. */
  readonly resourcesDir: string;
  readonly userDataDir: string;
}

const ENVIRONMENT_KEY = 'QK_RUNTIME';

let current: Runtime | undefined;

/** Set once by the entry, before any service is built. Child processes and workers inherit it. */
export function setRuntime(runtime: Runtime): void {
  current = runtime;
  process.env[ENVIRONMENT_KEY] = JSON.stringify(runtime);
}

export function runtime(): Runtime {
  if (!current) {
    const inherited = process.env[ENVIRONMENT_KEY];
    if (!inherited) throw new Error('The runtime was asked for before the entry set it');
    current = JSON.parse(inherited) as Runtime;
  }
  return current;
}

/** The bundle of code that runs in a worker thread or a child process of its own (`name.worker`, `name.child`). */
export function workerScript(name: string): string {
  return join(runtime().appDir, 'workers', `${name}.js`);
}

/** The user data folder: `--user-data-dir=<folder>`, else `QK_USER_DATA_DIR`, else the system's place for it. */
export function resolveUserDataDir(args: readonly string[], env: NodeJS.ProcessEnv): string {
  const option = '--user-data-dir=';
  const chosen = args.find((arg) => arg.startsWith(option))?.slice(option.length) || env['QK_USER_DATA_DIR'];
  // The engine works in a folder of its own, where a relative path would mean another place.
  return chosen ? resolve(chosen) : join(applicationDataDir(env), 'Moxtrel Bridge');
}

/** The system's folder for the data of applications (the roaming one on Windows). */
export function applicationDataDir(env: NodeJS.ProcessEnv): string {
  if (process.platform === 'win32') return env['APPDATA'] || join(homedir(), 'AppData', 'Roaming');
  if (process.platform === 'darwin') return join(homedir(), 'Library', 'Application Support');
  return env['XDG_CONFIG_HOME'] || join(homedir(), '.config');
}
