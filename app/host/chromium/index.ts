import { join } from 'node:path';
import type { Host } from '../index.ts';
import { ChromiumHost } from './ChromiumHost.ts';

export interface ChromiumHostOptions {
  readonly userDataDir: string;
  /** The built application: `renderer/` with the window's pages, `page/` with the page interface scripts. */
  readonly appDir: string;
  log(message: string): void;
  /** Where the page interface scripts lie, when not in the application folder. */
  readonly pageScriptsDir?: string;
  /** Typefaces for the pages, beside those of the system. */
  readonly fontsDir?: string;
  /** Lets outside tools on this machine drive the window: development runs only. */
  readonly debuggingPort?: number;
  /** Without a window on the screen. When it isn't said: where there is no display. */
  readonly headless?: boolean;
  readonly browserArguments?: readonly string[];
}

/** The desktop host on an installed Chromium. */
export function createChromiumHost(options: ChromiumHostOptions): Host {
  return new ChromiumHost({
    ...options,
    pageScriptsDir: options.pageScriptsDir ?? join(options.appDir, 'page'),
    headless: options.headless ?? !hasDisplay(),
  });
}

function hasDisplay(): boolean {
  return process.platform !== 'linux' || Boolean(process.env['DISPLAY'] || process.env['WAYLAND_DISPLAY']);
}
