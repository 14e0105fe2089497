/*
 * Describes the freeform nesting screen as data: its menu entry, the controllers it needs, how it
 * is drawn, and what its settings and guide open. The callbacks receive the controllers by name
 * and pass the work on to them, so little logic stands here.
 */
import { config } from '../../../../shared/mediator/Config.ts';
import { spotsOfParts } from '../../../../shared/troubles.ts';
import type { Screen } from '../../Screen.ts';
import { ProductNestMediator } from '../nesting/ProductNestMediator.ts';
import { NestingInfoMediator } from './KeyringInfoMediator.ts';
import { SettingsMediator } from './KeyringSettingsMediator.ts';
import { ThumbnailMediator } from './KeyringThumbMediator.ts';

/**
 * Merges these names into the shared `Controllers` type, which lets the callbacks below take them
 * apart with their types. It has no effect at run time, so the names must match the `controllers`
 * object of the screen.
 */
declare module '../../Controllers.ts' {
  interface Controllers {
    keyringNestMediator: ProductNestMediator;
    thumbnailMediator: ThumbnailMediator;
    nestingInfoMediator: NestingInfoMediator;
    settingsMediator: SettingsMediator;
  }
}

export const freeformNesting: Screen = {
  menu: { id: 'keyring-irregular', icon: 'freeform', text: 'menu.freeformNesting', feature: 'free_nesting' },
  controllers: {
    keyringNestMediator: ProductNestMediator,
    thumbnailMediator: ThumbnailMediator,
    nestingInfoMediator: NestingInfoMediator,
    settingsMediator: SettingsMediator,
  },
  view: {
    product: 'keyring',
    list: 'HOTFOLDER.GET_QUEUED_LIST',
    event: 'MenuChangedToKeyring',
    // The settings button reads this value later to choose which settings to open.
    chooseSubtab: () => {
      config.currentNestSubtab = 'irregular';
    },
    draw: ({ thumbnailMediator }) => thumbnailMediator.renderNestLayout(),
  },
  settings: {
    text: 'header.settingsNesting',
    // This entry serves two subtabs: 'jig' opens the jig placement settings, any other value the
    // nesting settings.
    open: ({ settingsMediator, jigPlacementSettingsMediator }) =>
      (config.currentNestSubtab === 'jig' ? jigPlacementSettingsMediator : settingsMediator).open(),
  },
  guide: {
    settings: 'hotfolder',
    sub: 'hotfolderGuide.subFreeform',
    // Unlike the settings button, the guide ignores the current subtab.
    open: ({ settingsMediator }) => settingsMediator.open(),
  },
  dependsOn: spotsOfParts('hotfolder', 'jobs'),
  partList: ({ thumbnailMediator }) => thumbnailMediator,
  buttons: ['startNesting', 'illuStatus', 'settingsBtn'],
};
