/** What happens from the start of the process to its end. */
import { readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { createChromiumHost } from './host/chromium/index.ts';
import { applicationDataDir, type Runtime, resolveUserDataDir, setRuntime } from './service/base/runtime.ts';
import { initLogger } from './service/base/ServiceLogger.ts';
import { serviceMediator } from './service/base/ServiceMediator.ts';
import { serviceRegistry } from './service/base/ServiceRegistry.ts';
import { killEngineProcesses } from './service/engine/engineProcesses.ts';
import { getDaemon, shutdownDaemon } from './service/engine/pythonDaemon.ts';
import { killAllSpawnedProcesses, spawnPython } from './service/engine/spawnPython.ts';
import * as outputProfiles from './service/icc/outputProfiles.ts';
import { config } from './shared/mediator/Config.ts';
import { prepareAdminPartition } from './shell/adminPartition.ts';
import { buildServices } from './shell/buildServices.ts';
import { registerMainWindowChannels } from './shell/channels/index.ts';
import { createShell } from './shell/createShell.ts';
import { ensureDeviceKey } from './shell/deviceKey.ts';
import { takeOverDownloads } from './shell/downloads.ts';
import { applyFreshInstallDefaults, formatFreshInstallLog } from './shell/firstInstall.ts';
import { startEnabledWatchers } from './shell/hotFolderWatchers.ts';
import { copyIllustratorAssets, refreshPlugin } from './shell/illustratorFiles.ts';
import { startMainLog } from './shell/mainLog.ts';
import { applicationMenu } from './shell/menu.ts';
import { attempt } from './shell/outcome.ts';
import { relayNotifications } from './shell/relay.ts';
import type { ServiceLookup } from './shell/services.ts';
import { shutDownBeforeQuit } from './shell/shutDown.ts';
import { startServices } from './shell/startServices.ts';
import { loadTranslation } from './shell/translation.ts';
import { createViews } from './shell/views/index.ts';

const options = process.argv.slice(2);
const runtime = findRuntime();
const { appDir, resourcesDir, userDataDir, isPackaged } = runtime;
setRuntime(runtime);
startMainLog(userDataDir);

const host = createChromiumHost({
  appDir,
  userDataDir,
  log: (message) => console.log(`[Host] ${message}`),
  ...(!isPackaged && { debuggingPort: debuggingPort() }),
  ...(options.includes('--headless') && { headless: true }),
});
if (isPackaged && !(await host.life.takeSingleInstanceLock())) process.exit(0);

initLogger();
const installation = applyFreshInstallDefaults(userDataDir, { version: runtime.version });
if (installation.fresh) console.log(formatFreshInstallLog(installation));
if (!isPackaged) config.useDevelopmentEngine(process.execPath, join(resourcesDir, 'python/engine.js'));

const shell = createShell({
  host,
  runtime,
  bus: serviceMediator,
  services: serviceRegistry as ServiceLookup,
  engine: { getDaemon, spawnPython },
  outputProfiles,
  translation: await loadTranslation(appDir),
});
registerMainWindowChannels(shell);
const views = createViews(shell);
relayNotifications(shell, views);

shutDownBeforeQuit(shell, views, { shutdownDaemon, killAllSpawnedProcesses, killEngineProcesses });
process.on('exit', killEngineProcesses);
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, () => host.life.quit());
host.life.onSecondStart(() => shell.stage.mainWindow?.bringToFront());
host.life.onAllWindowsClosed(() => {
  if (process.platform !== 'darwin') host.life.quit();
});

// A step that only serves comfort must not keep the window from opening.
await attempt('Leftover engine processes', killEngineProcesses);
// The page asks for its settings as soon as it is there, so the services that answer are built before it.
await attempt('Services', () => buildServices(serviceMediator, serviceRegistry, host.life));
await openWindow();
await attempt('Services', startServicesAndWatchers);

async function openWindow(): Promise<void> {
  try {
    await host.start();
    await attempt('Menu', () => host.setMenu(applicationMenu));
    await attempt('Caches', () => host.session().clearCaches());
    await attempt('Admin pages', () => prepareAdminPartition(shell, views));
    // The system may ask the user to open the store; the window does not wait for that.
    await attempt('Device key', () => ensureDeviceKey(host.credentials), 5000);
    await attempt('Downloads', () => takeOverDownloads(shell));
    await attempt('Illustrator files', () => copyIllustratorAssets(resourcesDir, userDataDir));
    await attempt('Illustrator plug-in', () =>
      refreshPlugin(join(resourcesDir, 'assets/illustrator/bridge'), pluginDir()),
    );
    await views.openMainWindow();
  } catch (error) {
    // Without a window nobody could use or end the application.
    console.error('[Main] The window could not be opened:', error);
    host.life.exit(1);
  }
}

async function startServicesAndWatchers(): Promise<void> {
  await startServices(shell, serviceRegistry, views);
  await startEnabledWatchers(shell);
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

function pluginDir(): string {
  return join(applicationDataDir(process.env), 'Adobe/CEP/extensions/MoxtrelBridge');
}
