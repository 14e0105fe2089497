import { join } from 'node:path';
import type { ApplicationLife } from '../../host/index.ts';
import { runtime } from '../../node/runtime.ts';
import type { ServiceContext } from '../../service/base/Service.ts';
import { startInstaller } from './installer.ts';
import { UpdateClient } from './UpdateClient.ts';
import { UpdateService } from './UpdateService.ts';

export type { UpdateService } from './UpdateService.ts';

/** The service with its client for this computer. */
export function createUpdateService(ctx: ServiceContext, life: Pick<ApplicationLife, 'quit'>): UpdateService {
  const { version, userDataDir, isPackaged } = runtime();
  const client = new UpdateClient({
    currentVersion: version,
    target: `${process.platform}-${process.arch}`,
    cacheFolder: join(userDataDir, 'updates'),
    // A development run has no installed application that an update could replace.
    installOnQuit: isPackaged,
    quit: () => life.quit(),
    startInstaller,
  });
  process.once('exit', (code) => {
    if (code === 0) client.installDownloaded();
  });
  return new UpdateService(ctx, client);
}
