/*
 * Describes the hot stamp screen as data: its menu entry, its controllers, and how it is drawn and
 * its settings opened.
 */
import type { Screen } from '../../Screen.ts';
import { HotStampMediator } from './HotStampMediator.ts';
import { HotStampSettingsMediator } from './HotStampSettingsMediator.ts';

/**
 * Lets view and settings take the controllers by name; the names must match the keys of
 * controllers below.
 */
declare module '../../Controllers.ts' {
  interface Controllers {
    hotStampMediator: HotStampMediator;
    hotStampSettingsMediator: HotStampSettingsMediator;
  }
}

export const hotStamp: Screen = {
  menu: { id: 'hot-stamp', icon: 'stickers', text: 'settings.title', feature: 'hot_stamp' },
  controllers: { hotStampMediator: HotStampMediator, hotStampSettingsMediator: HotStampSettingsMediator },
  view: { product: 'hot-stamp', draw: ({ hotStampMediator }) => hotStampMediator.draw() },
  settings: { text: 'settings.title', open: ({ hotStampSettingsMediator }) => hotStampSettingsMediator.open() },
  buttons: ['settingsBtn'],
};
