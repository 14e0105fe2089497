/*
 * Declares the preprocessing screen as data: its menu entry, its two controllers, and what is
 * called to draw it or to open its settings. The controller names tie the parts together.
 */
import type { Screen } from '../../Screen.ts';
import { PreprocessSettingsMediator } from './PreprocessSettingsMediator.ts';
import { PreprocessThumbMediator } from './PreprocessThumbMediator.ts';

/**
 * Merges the two controllers into the shared interface, so the callbacks below can take them by
 * name with their proper types.
 */
declare module '../../Controllers.ts' {
  interface Controllers {
    preprocessThumbMediator: PreprocessThumbMediator;
    preprocessSettingsMediator: PreprocessSettingsMediator;
  }
}

export const preprocessing: Screen = {
  menu: { id: 'preprocess', icon: 'preprocess', text: 'menu.preprocess', feature: 'ai_prepress' },
  controllers: {
    preprocessThumbMediator: PreprocessThumbMediator,
    preprocessSettingsMediator: PreprocessSettingsMediator,
  },
  view: {
    product: 'preprocess',
    event: 'MenuChangedToPreprocess',
    draw: ({ preprocessThumbMediator }) => preprocessThumbMediator.renderNestLayout(),
  },
  settings: {
    text: 'header.settingsPreprocess',
    open: ({ preprocessSettingsMediator }) => preprocessSettingsMediator.open(),
  },
  guide: {
    settings: 'preprocess_options',
    field: 'outputPath',
    title: 'hotfolderGuide.titlePreprocess',
    sub: 'hotfolderGuide.subPreprocess',
    // The guide leads to the same window as the settings entry above.
    open: ({ preprocessSettingsMediator }) => preprocessSettingsMediator.open(),
  },
  buttons: ['illuStatus', 'settingsBtn'],
};
