/**
 * The root of the window's bus, and the owner of its screens.
 *
 * How a screen joins:
 * 1. Write its controller as a class that extends `ScreenMediator`, in `controllers/<screen>/`. It looks up and binds
 *    elements in `init` or when it draws its page, and reaches other controllers through `this.screens`.
 * 2. It hears an event by a method `respondTo<EventName>`. Events and what travels with them stand in
 *    `app/shared/mediator/events.ts`; everything that the application raises on its main bus arrives here too.
 * 3. Give it its type in `Controllers` below (without the `?`), and one line in `createControllers` at the same place:
 *    the order there is the order in which controllers hear an event. If it has an `init`, it is in `INIT_ORDER`.
 * 4. Build its elements from `app/renderer/widgets` and the classes of `style/bridge.css`, its texts from `t(key)`;
 *    every key stands in all three tables of `app/locales`.
 * 5. What screens have alike stands in `controllers/common`: `bindPartList`, `SettingsWindowMediator`,
 *    `OutputProfileWidget`, `NestingStatusTable`.
 *
 * Who draws where: the side menu calls `renderNestLayout` to have a page drawn into `.content-body`; a settings window
 * is a `Dialog` that the controller builds in `init` and again in `_recreateModal`, after a change of language.
 */
import { BaseMediator } from '../../shared/mediator/BaseMediator.ts';
import type { HandlersOf } from '../../shared/mediator/events.ts';
import type { GroupedItems, NestItem } from '../../shared/nest/groupedItems.ts';
import { LeftMenuMediator } from './controllers/common/LeftMenuMediator.ts';
import { MainCanvasMediator } from './controllers/common/MainCanvasMediator.ts';
import { MainTopMenuMediator } from './controllers/common/MainTopMenuMediator.ts';
import { TroubleMediator } from './controllers/common/TroubleMediator.ts';
import { UpdateMediator } from './controllers/common/UpdateMediator.ts';
import { JigPlacementSettingsMediator } from './controllers/jigPlacement/JigPlacementSettingsMediator.ts';
import { JigPlacementThumbMediator } from './controllers/jigPlacement/JigPlacementThumbMediator.ts';
import { NestingInfoMediator } from './controllers/keyring/KeyringInfoMediator.ts';
import { SettingsMediator } from './controllers/keyring/KeyringSettingsMediator.ts';
import { ThumbnailMediator } from './controllers/keyring/KeyringThumbMediator.ts';
import { NestMediator } from './controllers/nesting/NestMediator.ts';
import { ProductNestMediator } from './controllers/nesting/ProductNestMediator.ts';
import { WatchHotFolderMediator } from './controllers/nesting/WatchHotFolderMediator.ts';
import { SheetInfoMediator } from './controllers/sheetNesting/SheetInfoMediator.ts';
import { SheetNestMediator } from './controllers/sheetNesting/SheetNestMediator.ts';
import { SheetNestSettingsMediator } from './controllers/sheetNesting/SheetNestSettingsMediator.ts';
import { SheetNestThumbMediator } from './controllers/sheetNesting/SheetNestThumbMediator.ts';
import type { ScreenOptions } from './ScreenMediator.ts';
import { logFeatureUsage } from './usage.ts';

/** What the frame itself asks of the screens; an entry becomes the screen's own class when that is written. */
export type Controllers = {
  mainTopMenuMediator: MainTopMenuMediator;
  leftMenuMediator: LeftMenuMediator;
  troubleMediator: TroubleMediator;
  customerIntakeMediator?: Screen & EnteredScreen & { startupEnter(): Promise<void> };
  intakeSettingsMediator?: Screen & RebuiltWindow;
  intakeJobsMediator?: Screen & RebuiltWindow;
  directIntakeMediator?: Screen;
  imposeMediator?: Screen & EnteredScreen;
  keyringNestMediator: ProductNestMediator;
  nestMediator: NestMediator;
  watchHotFolderMediator: WatchHotFolderMediator;
  thumbnailMediator: ThumbnailMediator;
  mainCanvasMediator: MainCanvasMediator;
  nestingInfoMediator: NestingInfoMediator;
  settingsMediator: SettingsMediator;
  updateMediator: UpdateMediator;
  stickerSettingsMediator?: Screen & SettingsWindow & { openFreecut(): unknown };
  stickerThumbMediator?: Screen & DrawnScreen & PartList;
  stickerSheetNestMediator?: Screen;
  preprocessThumbMediator?: Screen & DrawnScreen;
  preprocessSettingsMediator?: Screen & SettingsWindow;
  sheetInfoMediator: SheetInfoMediator;
  sheetNestMediator: SheetNestMediator;
  sheetNestSettingsMediator: SheetNestSettingsMediator;
  sheetNestThumbMediator: SheetNestThumbMediator;
  jigPlacementMediator: ProductNestMediator;
  jigPlacementSettingsMediator: JigPlacementSettingsMediator;
  jigPlacementThumbMediator: JigPlacementThumbMediator;
};

const createControllers = (options: ScreenOptions) =>
  ({
    mainTopMenuMediator: new MainTopMenuMediator(options),
    leftMenuMediator: new LeftMenuMediator(options),
    troubleMediator: new TroubleMediator(options),
    keyringNestMediator: new ProductNestMediator(options),
    nestMediator: new NestMediator(options),
    watchHotFolderMediator: new WatchHotFolderMediator(options),
    thumbnailMediator: new ThumbnailMediator(options),
    mainCanvasMediator: new MainCanvasMediator(options),
    nestingInfoMediator: new NestingInfoMediator(options),
    settingsMediator: new SettingsMediator(options),
    updateMediator: new UpdateMediator(options),
    sheetInfoMediator: new SheetInfoMediator(options),
    sheetNestMediator: new SheetNestMediator(options),
    sheetNestSettingsMediator: new SheetNestSettingsMediator(options),
    sheetNestThumbMediator: new SheetNestThumbMediator(options),
    jigPlacementMediator: new ProductNestMediator(options),
    jigPlacementSettingsMediator: new JigPlacementSettingsMediator(options),
    jigPlacementThumbMediator: new JigPlacementThumbMediator(options),
  }) satisfies Controllers;

const INIT_ORDER = [
  'mainTopMenuMediator',
  'leftMenuMediator',
  'troubleMediator',
  'customerIntakeMediator',
  'intakeSettingsMediator',
  'intakeJobsMediator',
  'directIntakeMediator',
  'imposeMediator',
  'thumbnailMediator',
  'keyringNestMediator', // before `jigPlacementMediator`: the first of the two binds the Start button
  'settingsMediator',
  'nestMediator',
  'mainCanvasMediator',
  'nestingInfoMediator',
  'updateMediator',
  'stickerSettingsMediator',
  'stickerThumbMediator',
  'stickerSheetNestMediator',
  'preprocessThumbMediator',
  'preprocessSettingsMediator',
  'sheetInfoMediator',
  'sheetNestMediator',
  'sheetNestSettingsMediator',
  'sheetNestThumbMediator',
  'jigPlacementMediator',
  'jigPlacementSettingsMediator',
  'jigPlacementThumbMediator',
] as const;

const REBUILT_AFTER_LANGUAGE_CHANGE = [
  'settingsMediator',
  'stickerSettingsMediator',
  'preprocessSettingsMediator',
  'sheetNestSettingsMediator',
  'jigPlacementSettingsMediator',
  'intakeSettingsMediator',
  'intakeJobsMediator',
] as const;

export class AppMediator extends BaseMediator {
  constructor() {
    super();
    const controllers = createControllers({ parent: this });
    this.setMediators(controllers satisfies { [K in keyof typeof controllers]: HandlersOf<(typeof controllers)[K]> });
    window.qk.onMediatorEvent(({ event, data }) => this.notificationFromOutside(event, data));
    window.logFeatureUsage = logFeatureUsage;
    whenParsed(() => {
      for (const name of INIT_ORDER) this.mediators[name]?.init();
      void this.#enterFirstScreen();
    });
    // Added last, so that every screen has its new texts before the settings windows are built again.
    this.addObserver('LanguageChanged', this, () => {
      for (const name of REBUILT_AFTER_LANGUAGE_CHANGE) this.mediators[name]?._recreateModal();
    });
  }

  override get mediators(): Controllers {
    return super.mediators as Controllers;
  }

  override set mediators(controllers: Record<string, object>) {
    super.mediators = controllers;
  }

  async #enterFirstScreen(): Promise<void> {
    const { leftMenuMediator, mainTopMenuMediator, customerIntakeMediator } = this.mediators;
    leftMenuMediator.syncPageTitle();
    await mainTopMenuMediator.restoreCachedAuth();
    // The user may have gone to another screen meanwhile.
    if (leftMenuMediator.activeMenu() !== 'customer-intake') leftMenuMediator.syncPageTitle();
    else await customerIntakeMediator?.startupEnter();
  }
}

function whenParsed(run: () => void): void {
  if (document.readyState === 'loading') document.addEventListener('DOMContentLoaded', run, { once: true });
  else run();
}

// ---- What the frame asks of a screen --------------------------------------------------------------

interface Screen {
  init(): void;
}

/** Draws its page into the content area each time its menu is chosen. */
interface DrawnScreen {
  renderNestLayout(): unknown;
}

/** Covers the content area with a view of its own. */
interface EnteredScreen {
  enter(): unknown;
  leave(): unknown;
}

interface RebuiltWindow {
  /** Builds the window again in the new language, and opens it again when it was open. */
  _recreateModal(): unknown;
}

interface SettingsWindow extends RebuiltWindow {
  open(): unknown;
}

/** The parts that wait to be nested, by uuid, in the order in which they are offered to the nesting. */
export interface PartList {
  readonly itemDataMap: ReadonlyMap<string, PartQueueEntry>;
  getGroupedItems(): GroupedItems;
  getAllItems(): Pick<NestItem, 'uuid' | 'quantity'>[];
  _showDropToast(message: string, kind?: 'success' | 'error', ms?: number): void;
}

export interface PartQueueEntry {
  /** Copies to nest; 0 for a part that failed. */
  quantity: number;
  folderPath: string;
  fileName: string;
  /** The part's outline is there. */
  ready: boolean;
  failed: boolean;
  /** After a partial nesting: the quantity is what remains, and the user cannot change it. */
  locked?: boolean;
}

declare global {
  interface Window {
    logFeatureUsage: typeof logFeatureUsage;
  }
}

export const mediator = new AppMediator();
