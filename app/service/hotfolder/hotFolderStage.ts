import { type ChildProcess, spawn } from 'node:child_process';
import { serviceMediator } from '../base/ServiceMediator.ts';
import { serviceRegistry } from '../base/ServiceRegistry.ts';
import { DBService } from '../database/DBService.ts';
import { SheetDBService } from '../database/SheetDBService.ts';
import { killEngineProcesses } from '../engine/engineProcesses.ts';
import { shutdownDaemon, startDaemon } from '../engine/pythonDaemon.ts';
import { killAllSpawnedProcesses } from '../engine/spawnPython.ts';
import { SettingsService } from '../settings/SettingsService.ts';
import { StartInitService } from '../startInit/StartInitService.ts';
import { StickerService } from '../sticker/StickerService.ts';
import { SvgService } from '../svg/SvgService.ts';
import { HotFolderService } from './HotFolderService.ts';

/**
 * Starts what takes in and prepares parts, as the application does, but without its window: for tests and measurements
 * with the real engine.
 */
export async function startHotFolder(dropFolder: string, setting: 'hotfolder' | 'hotfolder-sticker' = 'hotfolder') {
  killEngineProcesses();
  const context = { serviceMediator, logger: { ...console, log: () => undefined, info: () => undefined } };
  const services = {
    settings: new SettingsService(context),
    hotfolder: new HotFolderService(context),
    db: new DBService(context),
    sheetdb: new SheetDBService(context),
    svg: new SvgService(context),
    image: new StickerService(context),
    startInit: new StartInitService(context),
  };
  serviceMediator.setServices(services);
  serviceRegistry.register('settings', services.settings);
  for (const service of Object.values(services)) await service.start();
  await services.settings.saveSettings(setting, { hotFolderPath: dropFolder, enabled: true });
  await startDaemon();
  await services.hotfolder.finishEarlierParts();
  await services.hotfolder.follow(null, setting, () => services.settings.loadSettings(setting));

  const stop = () => {
    shutdownDaemon();
    void services.hotfolder.stopHotFolderWatcher();
    void services.hotfolder.stopStickerHotFolderWatcher();
    killAllSpawnedProcesses();
  };
  return { services, stop };
}

/** The same in a process of its own, which can be killed. Its engine ends with it. */
export function startHotFolderProcess(...given: Parameters<typeof startHotFolder>): ChildProcess {
  const script = `
    const { importTypeScript } = await import('./tools/importTypeScript.js');
    const { startHotFolder } = await importTypeScript('app/service/hotfolder/hotFolderStage.ts');
    const { stop } = await startHotFolder(...${JSON.stringify(given)});
    process.on('SIGTERM', () => {
      stop();
      setTimeout(() => process.exit(), 500); // There is more to put away than the engine.
    });`;
  return spawn(process.execPath, ['--input-type=module', '-e', script], { stdio: 'ignore' });
}
