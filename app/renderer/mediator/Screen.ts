import type { SettingsKey } from '../../shared/settingsRecords.ts';
import type { TroubleSpot } from '../../shared/troubles.ts';
import type { TextKey } from '../i18nRenderer.ts';
import type { Controllers } from './Controllers.ts';
import type { HeaderButton } from './controllers/common/MainTopMenuMediator.ts';
import type { PartList } from './controllers/common/PartList.ts';
import type { ScreenMediator, ScreenOptions } from './ScreenMediator.ts';

/**
 * All that the window's frame knows of a screen: side menu, header, hot-folder guide and start go by it. Its folder
 * holds the controllers, and adds their names to `Controllers`.
 */
export interface Screen {
  /** None: no way leads to it yet. */
  readonly menu?: MenuEntry;
  /** In the order in which they hear an event. */
  readonly controllers?: { readonly [Name in keyof Controllers]?: new (options: ScreenOptions) => ScreenMediator };
  /** What its menu opens. */
  readonly view?: DrawnPage | OwnView;
  readonly settings?: ScreenSettings;
  readonly guide?: Guide;
  /** What its work needs: the window says when something is wrong there. */
  readonly dependsOn?: readonly TroubleSpot[];
  /** What the Start button nests. */
  partList?(screens: Controllers): PartList;
  readonly buttons?: readonly HeaderButton[];
  /** The window begins with this screen. */
  start?(screens: Controllers): unknown;
}

export interface MenuEntry {
  /** Its `data-menu`. */
  readonly id: string;
  /** Of the icons `ic-…`. */
  readonly icon: string;
  readonly text: TextKey;
  /** Names the screen in the records of what is used. */
  readonly feature: string;
  /** Stands below the heading "Stickers", which leads to the first of them. */
  readonly isSticker?: true;
}

/** Draws its page into the content area each time its menu is chosen. */
export interface DrawnPage {
  /** Screens of one product share lists and nesting options. */
  readonly product: string;
  /** Which of the product's pages is drawn. */
  chooseSubtab?(): void;
  draw(screens: Controllers): unknown;
  /** Asks for the parts that it shows. From then on the application nests with the settings of its product. */
  readonly list?: 'HOTFOLDER.GET_QUEUED_LIST' | 'HOTFOLDER.GET_STICKER_QUEUED_LIST';
  /** Told within the window once the page is there. */
  readonly event?: 'MenuChangedToKeyring' | 'MenuChangedToSticker' | 'MenuChangedToPreprocess';
}

/** Covers the content area with a view of its own, and raises its menu event itself. */
export interface OwnView {
  enter(screens: Controllers): unknown;
  leave(screens: Controllers): unknown;
}

export interface ScreenSettings {
  /** On the header's settings button. */
  readonly text: TextKey;
  open(screens: Controllers): unknown;
}

/** The setting without which a screen cannot start its work, and the window where it is made. */
export interface Guide {
  readonly settings: SettingsKey;
  /** The hot folder when it says nothing else. */
  readonly field?: string;
  readonly title?: TextKey;
  readonly sub: TextKey;
  open(screens: Controllers): unknown;
}
