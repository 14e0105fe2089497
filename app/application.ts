import { join } from 'node:path';
import { FacilityUnavailable, type Host, PageGone } from './host/index.ts';
import { applicationDataDir, type Runtime } from './node/runtime.ts';
import { initLogger } from './service/base/ServiceLogger.ts';
import { serviceMediator } from './service/base/ServiceMediator.ts';
import { serviceRegistry } from './service/base/ServiceRegistry.ts';
import { killEngineProcesses } from './service/engine/engineProcesses.ts';
import { getDaemon, shutdownDaemon } from './service/engine/pythonDaemon.ts';
import { killAllSpawnedProcesses, spawnPython, startSpawnLog } from './service/engine/spawnPython.ts';
import * as outputProfiles from './service/icc/outputProfiles.ts';
import type { RequestChannels } from './shared/channels/index.ts';
import { config } from './shared/mediator/Config.ts';
import { buildServices } from './shell/buildServices.ts';
import type { Answers } from './shell/ChannelDesk.ts';
import { hearMainWindow, mainWindowAnswers } from './shell/channels/index.ts';
import type { ShellContext, Views } from './shell/context.ts';
import { createShell } from './shell/createShell.ts';
import { clearUnfinishedFiles } from './shell/dataFolder.ts';
import { ensureDeviceKey } from './shell/deviceKey.ts';
import { takeOverDownloads } from './shell/downloads.ts';
import { applyFreshInstallDefaults, formatFreshInstallLog } from './shell/firstInstall.ts';
import { startEnabledWatchers } from './shell/hotFolderWatchers.ts';
import { copyIllustratorAssets, refreshPlugin } from './shell/illustratorFiles.ts';
import { applicationMenu } from './shell/menu.ts';
import { attempt } from './shell/outcome.ts';
import { relayNotifications } from './shell/relay.ts';
import type { ServiceLookup } from './shell/services.ts';
import { shutDownBeforeQuit } from './shell/shutDown.ts';
import { startServices } from './shell/startServices.ts';
import { loadTranslation } from './shell/translation.ts';
import { createViews } from './shell/views/index.ts';
import { unreachablePage } from './shell/views/unreachablePage.ts';
import { tellWindowFailure } from './shell/windowFailure.ts';

/** Everything that the application consists of, in the order in which it comes to life. */
export async function runApplication(host: Host, runtime: Runtime): Promise<void> {
  const { appDir, resourcesDir, userDataDir, isPackaged } = runtime;
  initLogger();
  startSpawnLog();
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
  const views = createViews(shell);
  const answers: Answers<RequestChannels> = { ...mainWindowAnswers(shell), ...views.answers };
  shell.desk.answer(answers);
  hearMainWindow(shell);
  relayNotifications(shell, views);

  shutDownBeforeQuit(shell, views, { shutdownDaemon, killAllSpawnedProcesses, killEngineProcesses });
  process.on('exit', killEngineProcesses);
  host.life.onSecondStart(() => shell.stage.mainWindow?.bringToFront());
  host.life.onAllWindowsClosed(() => {
    if (process.platform !== 'darwin') host.life.quit();
  });

  host.life.onMainWindowLost(async () => {
    await orExit(shell, () => views.openMainWindow());
    await startEnabledWatchers(shell); // They tell the new window of their jobs.
  });

  // A step that only serves comfort must not keep the window from opening.
  await attempt('Leftover engine processes', killEngineProcesses);
  // The page asks for its settings as soon as it is there, so the services that answer are built before it.
  await attempt('Services', () => buildServices(serviceMediator, serviceRegistry, host));
  await orExit(shell, () => openWindow(shell, views));
  void attempt('Admin login', () => views.bringBackAdminLogin());
  await attempt('Services', () => startServices(shell, serviceRegistry, views));
  await startEnabledWatchers(shell);
  // An unpackaged run may not be the only one that uses the folder.
  if (isPackaged) await attempt('Unfinished files', () => clearUnfinishedFiles(userDataDir));
}

async function openWindow(shell: ShellContext, views: Views): Promise<void> {
  const { host, runtime } = shell;
  // The system may ask the user to open the store; the window does not wait for that.
  const deviceKey = attempt('Device key', () => ensureDeviceKey(host.credentials), 5000);
  const illustrator = [
    attempt('Illustrator files', () => copyIllustratorAssets(runtime.resourcesDir, runtime.userDataDir)),
    attempt('Illustrator plug-in', () =>
      refreshPlugin(join(runtime.resourcesDir, 'assets/illustrator/bridge'), pluginDir()),
    ),
  ];
  await host.start();
  await attempt('Menu', () => host.setMenu(applicationMenu));
  host.setUnreachablePage(() => unreachablePage(shell.translation));
  await Promise.all([attempt('Caches', () => host.session().clearCaches()), deviceKey, ...illustrator]);
  await attempt('Downloads', () => takeOverDownloads(shell));
  await views.openMainWindow();
}

/** Without a window nobody could use or end the application. */
async function orExit(shell: ShellContext, openWindow: () => Promise<void>): Promise<void> {
  try {
    await openWindow();
  } catch (error) {
    // The user has closed it while it opened.
    if (error instanceof PageGone) return shell.host.life.quit();
    const isMissing = error instanceof FacilityUnavailable; // Its message says what to install.
    console.error('[Main] The window could not be opened:', isMissing ? error.message : error);
    await attempt('Message', () => tellWindowFailure(shell, error));
    await shell.host.life.exit(1);
  }
}

function pluginDir(): string {
  return join(applicationDataDir(process.env), 'Adobe/CEP/extensions/MoxtrelBridge');
}
