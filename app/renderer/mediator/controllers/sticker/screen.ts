import { config } from '../../../../shared/mediator/Config.ts';
import { spotsOfParts } from '../../../../shared/troubles.ts';
import type { DrawnPage, Screen } from '../../Screen.ts';
import { StickerSheetNestMediator } from './StickerSheetNestMediator.ts';
import { StickerThumbMediator } from './StickerThumbMediator.ts';
import { StickerSettingsMediator } from './settings/StickerSettingsMediator.ts';
import type { StickerTab } from './stickerParts.ts';

declare module '../../Controllers.ts' {
  interface Controllers {
    stickerSettingsMediator: StickerSettingsMediator;
    stickerThumbMediator: StickerThumbMediator;
    stickerSheetNestMediator: StickerSheetNestMediator;
  }
}

const DEPENDS_ON = spotsOfParts('hotfolder-sticker', 'jobs');

/** Both screens show the parts of one hot folder. */
const pageOf = (tab: StickerTab): DrawnPage => ({
  product: 'sticker',
  list: 'HOTFOLDER.GET_STICKER_QUEUED_LIST',
  event: 'MenuChangedToSticker',
  chooseSubtab: () => {
    config.currentStickerSubtab = tab;
  },
  draw: ({ stickerThumbMediator }) => stickerThumbMediator.renderNestLayout(),
});

export const dieCutStickers: Screen = {
  menu: { id: 'sticker-diecut', icon: 'diecut', text: 'menu.dieCut', feature: 'free_sticker', isSticker: true },
  controllers: {
    stickerSettingsMediator: StickerSettingsMediator,
    stickerThumbMediator: StickerThumbMediator,
    stickerSheetNestMediator: StickerSheetNestMediator,
  },
  view: pageOf('diecut'),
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
  partList: ({ stickerThumbMediator }) => stickerThumbMediator,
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
  view: pageOf('sheet'),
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
