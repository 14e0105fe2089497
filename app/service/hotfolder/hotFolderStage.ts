import { serviceMediator } from '../base/ServiceMediator.ts';
import { serviceRegistry } from '../base/ServiceRegistry.ts';
import { DBService } from '../database/DBService.ts';
import { SheetDBService } from '../database/SheetDBService.ts';
import { killEngineProcesses } from '../engine/engineProcesses.ts';
import { shutdownDaemon, startDaemon } from '../engine/pythonDaemon.ts';
import { killAllSpawnedProcesses } from '../engine/spawnPython.ts';
import { SettingsService } from '../settings/SettingsService.ts';
import { StartInitService } from '../startInit/StartInitService.ts';
import { SvgService } from '../svg/SvgService.ts';
import { HotFolderService } from './HotFolderService.ts';

/**
 * Starts what takes in and prepares keyring parts, as the application does, but without its window: for tests and
 * measurements with the real engine.
 */
export async function startHotFolder(dropFolder: string) {
  killEngineProcesses();
  const context = { serviceMediator, logger: { ...console, log: () => undefined, info: () => undefined } };
  const services = {
    settings: new SettingsService(context),
    hotfolder: new HotFolderService(context),
    db: new DBService(context),
    sheetdb: new SheetDBService(context),
    svg: new SvgService(context),
    startInit: new StartInitService(context),
  };
  serviceMediator.setServices(services);
  serviceRegistry.register('settings', services.settings);
  for (const service of Object.values(services)) await service.start();
  await services.settings.saveSettings('hotfolder', { hotFolderPath: dropFolder });
  await startDaemon();
  await services.hotfolder.finishEarlierParts();
  await services.hotfolder.startHotFolderWatcher(null, dropFolder);

  const stop = () => {
    shutdownDaemon();
    killAllSpawnedProcesses();
  };
  return { services, stop };
}
