import type { DBService } from '../database/DBService.ts';
import type { SheetDBService } from '../database/SheetDBService.ts';
import type { SettingsService } from '../settings/SettingsService.ts';
import type { StartInitService } from '../startInit/StartInitService.ts';

/** The services by the key under which they are registered. Every service adds its row here. */
export interface Services {
  settings: SettingsService;
  db: DBService;
  sheetdb: SheetDBService;
  startInit: StartInitService;
}
