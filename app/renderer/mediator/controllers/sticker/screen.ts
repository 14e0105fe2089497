import type { Screen } from '../../Screen.ts';
import { StickerSettingsMediator } from './settings/StickerSettingsMediator.ts';

declare module '../../Controllers.ts' {
  interface Controllers {
    stickerSettingsMediator: StickerSettingsMediator;
  }
}

const DEPENDS_ON = ['hotfolder-sticker', 'jobs', 'engine'] as const;

export const dieCutStickers: Screen = {
  menu: { id: 'sticker-diecut', icon: 'diecut', text: 'menu.dieCut', feature: 'free_sticker', isSticker: true },
  controllers: { stickerSettingsMediator: StickerSettingsMediator },
  settings: {
    text: 'header.settingsSticker',
    open: ({ stickerSettingsMediator }) => stickerSettingsMediator.open(),
  },
  guide: {
    settings: 'hotfolder-sticker',
    sub: 'hotfolderGuide.subDieCut',
    open: ({ stickerSettingsMediator }) => stickerSettingsMediator.openFreecut(),
  },
  dependsOn: DEPENDS_ON,
  buttons: ['startNesting', 'illuStatus', 'settingsBtn'],
};

export const stickerSheets: Screen = {
  menu: {
    id: 'sticker-sheet',
    icon: 'stickersheet',
    text: 'menu.stickerSheet',
    feature: 'sheet_sticker',
    isSticker: true,
  },
  settings: {
    text: 'header.settingsStickerSheet',
    open: ({ stickerSettingsMediator }) => stickerSettingsMediator.open(),
  },
  guide: {
    settings: 'hotfolder-sticker',
    sub: 'hotfolderGuide.subStickerSheet',
    // Both products take their parts from the same hot folder.
    open: ({ stickerSettingsMediator }) => stickerSettingsMediator.openFreecut(),
  },
  dependsOn: DEPENDS_ON,
  buttons: ['illuStatus', 'settingsBtn'],
};
