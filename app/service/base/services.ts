import type { SettingsService } from '../settings/SettingsService.ts';

/** The services by the key under which they are registered. Every service adds its row here. */
export interface Services {
  settings: SettingsService;
}
