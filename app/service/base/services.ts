/*
 * Ties each registration key to the type of the service behind it, so that code which names a key
 * can be checked against the right class. The imports bring in types only and vanish at run time:
 * loading this module loads no service, and a service can refer to it without a loading cycle.
 */
import type { DBService } from '../database/DBService.ts';
import type { SheetDBService } from '../database/SheetDBService.ts';
import type { PolygonService } from '../groupflow/PolygonService.ts';
import type { HotFolderService } from '../hotfolder/HotFolderService.ts';
import type { IllustratorMediator } from '../illustrator/IllustratorMediator.ts';
import type { ImposeService } from '../impose/ImposeService.ts';
import type { R2Service } from '../intake/R2Service.ts';
import type { QKIdentityService } from '../link/QKIdentityService.ts';
import type { SocketService } from '../link/SocketService.ts';
import type { NestingComplete } from '../nesting/NestingComplete.ts';
import type { NestingService } from '../nesting/NestingService.ts';
import type { SheetProduction } from '../nesting/SheetProduction.ts';
import type { NFPService } from '../nofit/NFPService.ts';
import type { SettingsService } from '../settings/SettingsService.ts';
import type { StartInitService } from '../startInit/StartInitService.ts';
import type { StickerService } from '../sticker/StickerService.ts';
import type { SvgService } from '../svg/SvgService.ts';
import type { TroubleService } from './TroubleService.ts';

/** The services by the key under which they are registered. Every service adds its row here. */
export interface Services {
  settings: SettingsService;
  troubles: TroubleService;
  hotfolder: HotFolderService;
  db: DBService;
  sheetdb: SheetDBService;
  svg: SvgService;
  polygon: PolygonService;
  nfp: NFPService;
  nesting: NestingService;
  /**
   * The key need not resemble the class: this one leads to StickerService, so search by key as
   * well as by class when renaming.
   */
  image: StickerService;
  identity: QKIdentityService;
  socket: SocketService;
  r2: R2Service;
  /**
   * The value is a mediator and not a class called a service; the table treats it like the rest.
   */
  illustrator: IllustratorMediator;
  nestingComplete: NestingComplete;
  sheetProduction: SheetProduction;
  impose: ImposeService;
  startInit: StartInitService;
}
