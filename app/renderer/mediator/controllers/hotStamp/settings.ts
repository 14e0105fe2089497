/*
 * Defines the hot stamp settings with their defaults and controls; the dialog, the screen and the
 * type of the stored record all follow from this one object.
 */
import { choice, flag, number, type ValuesOf } from '../../../../shared/settings/fields.ts';
import type {} from '../../../../shared/settingsRecords.ts';

export const hotStampFields = {
  gap: number(2, { control: { place: 'all', label: 'settings.gap', unit: 'mm', min: '0' } }),
  rotation: choice(['0', '0,180'], '0', {
    place: 'all',
    label: 'settings.rotation',
    choices: { '0': 'settings.rotationNone', '0,180': 'settings.rotation180' },
  }),
  autoDownload: flag(false, { place: 'all', label: 'settings.autoDownloadPdf' }),
};

/**
 * Partial, because a stored record may lack some fields.
 */
declare module '../../../../shared/settingsRecords.ts' {
  interface SettingsRecords {
    hot_stamp: SavedRecord & Partial<ValuesOf<typeof hotStampFields>>;
  }
}
