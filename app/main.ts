/** What happens from the start of the process until the application runs; the rest is in `application.ts`. */
import { readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { createChromiumHost } from './host/chromium/index.ts';
import { tellFailure } from './host/desktop/dialogs.ts';
import { Programs } from './host/desktop/Programs.ts';
import { useUnicodeNames } from './host/desktop/unicodeNames.ts';
import type { Host } from './host/index.ts';
import { type Runtime, resolveUserDataDir, setRuntime } from './node/runtime.ts';
import { messageOf } from './shared/errors.ts';
import { openDataFolder } from './shell/dataFolder.ts';
import { startMainLog } from './shell/mainLog.ts';

const options = process.argv.slice(2);
const SAME_SIGNAL_MS = 500;

try {
  await start();
} catch (error) {
  const message = `The application could not start: ${messageOf(error)}`;
  console.error(`[Main] ${message}`);
  await tellFailure(new Programs(), message).catch(() => undefined); // It has been said where it can be.
  process.exit(1);
}

async function start(): Promise<void> {
  const runtime = findRuntime();
  const { appDir, resourcesDir, userDataDir, isPackaged } = runtime;
  setRuntime(runtime);
  openDataFolder(userDataDir);
  startMainLog(userDataDir);

  useUnicodeNames();
  const host = createChromiumHost({
    appDir,
    userDataDir,
    fontsDir: join(resourcesDir, 'assets/fonts'),
    log: (message) => console.log(`[Host] ${message}`),
    ...(!isPackaged && {
      debuggingPort: debuggingPort(),
      // A web service that is played on this machine has pages to show, too.
      browserArguments: ['--disable-features=LocalNetworkAccessChecks'],
    }),
    ...(options.includes('--headless') && { headless: true }),
  });
  quitOnSignal(host);
  if (isPackaged && !(await host.life.takeSingleInstanceLock())) process.exit(0);

  // The browser takes longest to be ready: all other code is loaded only when it is on its way.
  await host.launch();
  const { runApplication } = await import('./application.ts');
  await runApplication(host, runtime);
}

/** One Ctrl+C comes several times: from the terminal and from the programs that have started this one. */
function quitOnSignal(host: Host): void {
  let lastAsked = Number.NEGATIVE_INFINITY;
  const quit = () => {
    const isRepeated = performance.now() - lastAsked < SAME_SIGNAL_MS;
    lastAsked = performance.now();
    if (!isRepeated) host.life.quit();
  };
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, quit);
}

function findRuntime(): Runtime {
  const appDir = dirname(fileURLToPath(import.meta.url));
  const { version } = JSON.parse(readFileSync(join(appDir, '../package.json'), 'utf8'));
  return {
    isPackaged: !options.includes('--dev'),
    version,
    appDir,
    resourcesDir: join(appDir, '../resources'),
    userDataDir: resolveUserDataDir(options, process.env),
  };
}

/** Outside tools drive the window of a development run through this port. */
function debuggingPort(): number {
  const chosen = process.env['QK_DEVTOOLS_PORT'] ?? '';
  return /^\d{4,5}$/.test(chosen) ? Number(chosen) : 9223;
}
