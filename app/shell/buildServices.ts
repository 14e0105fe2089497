import type { Host } from '../host/index.ts';
import type { ServiceMediator } from '../service/base/ServiceMediator.ts';
import type { ServiceRegistry } from '../service/base/ServiceRegistry.ts';
import type { Services } from '../service/base/services.ts';
import { TroubleService } from '../service/base/TroubleService.ts';
import { DBService } from '../service/database/DBService.ts';
import { SheetDBService } from '../service/database/SheetDBService.ts';
import { PolygonService } from '../service/groupflow/PolygonService.ts';
import { HotFolderService } from '../service/hotfolder/HotFolderService.ts';
import { IllustratorMediator } from '../service/illustrator/IllustratorMediator.ts';
import { ImposeService } from '../service/impose/ImposeService.ts';
import { R2Service } from '../service/intake/R2Service.ts';
import { QKIdentityService } from '../service/link/QKIdentityService.ts';
import { SocketService } from '../service/link/SocketService.ts';
import { NestingComplete } from '../service/nesting/NestingComplete.ts';
import { NestingService } from '../service/nesting/NestingService.ts';
import { SheetProduction } from '../service/nesting/SheetProduction.ts';
import { NFPService } from '../service/nofit/NFPService.ts';
import { SettingsService } from '../service/settings/SettingsService.ts';
import { StartInitService } from '../service/startInit/StartInitService.ts';
import { StickerService } from '../service/sticker/StickerService.ts';
import { SvgService } from '../service/svg/SvgService.ts';
import { createUpdateService, type UpdateService } from './updates/index.ts';
import { adminLoginId } from './views/adminLoginStatus.ts';
import { PodAdminService } from './views/PodAdminService.ts';

declare module '../service/base/services.ts' {
  /** Services that work with what only the shell has; they answer on the bus like any other. */
  interface Services {
    podAdmin: PodAdminService;
    update: UpdateService;
  }
}

/**
 * Builds every service and puts it on the bus and into the registry. The order is the order in which they
 * start and in which they hear of events.
 */
export function buildServices(bus: ServiceMediator, registry: ServiceRegistry, host: Host): void {
  const context = { serviceMediator: bus, logger: console };
  const services = {
    settings: new SettingsService(context),
    troubles: new TroubleService(context),
    hotfolder: new HotFolderService(context),
    db: new DBService(context),
    sheetdb: new SheetDBService(context),
    svg: new SvgService(context),
    polygon: new PolygonService(context),
    nfp: new NFPService(context),
    nesting: new NestingService(context),
    image: new StickerService(context),
    identity: new QKIdentityService(context),
    socket: new SocketService(context),
    podAdmin: new PodAdminService(context, () => adminLoginId(host)),
    r2: new R2Service(context, (listener) => host.life.onResume(listener)),
    illustrator: new IllustratorMediator(context),
    // Before the clean-up at the end: it finishes sheets that were accepted when the application was cut off.
    nestingComplete: new NestingComplete(context),
    sheetProduction: new SheetProduction(context),
    update: createUpdateService(context, host.life),
    impose: new ImposeService(context),
    startInit: new StartInitService(context),
  } satisfies Services;

  bus.setServices(services);
  for (const key of Object.keys(services) as (keyof typeof services)[]) registry.register(key, services[key]);
}
