import { config } from '../../../../shared/mediator/Config.ts';
import { spotsOfParts } from '../../../../shared/troubles.ts';
import type { Screen } from '../../Screen.ts';
import { SheetInfoMediator } from './SheetInfoMediator.ts';
import { SheetNestMediator } from './SheetNestMediator.ts';
import { SheetNestSettingsMediator } from './SheetNestSettingsMediator.ts';
import { SheetNestThumbMediator } from './SheetNestThumbMediator.ts';

declare module '../../Controllers.ts' {
  interface Controllers {
    sheetInfoMediator: SheetInfoMediator;
    sheetNestMediator: SheetNestMediator;
    sheetNestSettingsMediator: SheetNestSettingsMediator;
    sheetNestThumbMediator: SheetNestThumbMediator;
  }
}

export const sheetNesting: Screen = {
  menu: { id: 'keyring-sheet', icon: 'sheetnest', text: 'menu.sheetNesting', feature: 'sheet_nesting' },
  controllers: {
    sheetInfoMediator: SheetInfoMediator,
    sheetNestMediator: SheetNestMediator,
    sheetNestSettingsMediator: SheetNestSettingsMediator,
    sheetNestThumbMediator: SheetNestThumbMediator,
  },
  view: {
    product: 'keyring',
    list: 'HOTFOLDER.GET_QUEUED_LIST',
    event: 'MenuChangedToKeyring',
    chooseSubtab: () => {
      config.currentNestSubtab = 'sheet';
    },
    // The free-form page draws the frame that both share.
    draw: ({ thumbnailMediator }) => thumbnailMediator.renderNestLayout(),
  },
  settings: {
    text: 'header.settingsSheet',
    open: ({ sheetNestSettingsMediator }) => sheetNestSettingsMediator.open(),
  },
  guide: {
    settings: 'hotfolder-sheet',
    sub: 'hotfolderGuide.subSheet',
    open: ({ sheetNestSettingsMediator }) => sheetNestSettingsMediator.open(),
  },
  dependsOn: spotsOfParts('hotfolder-sheet', 'sheets'),
  buttons: ['illuStatus', 'settingsBtn'],
};
