/** The root of the window's bus, and the owner of its controllers. */
import { BaseMediator } from '../../shared/mediator/BaseMediator.ts';
import type { Controllers } from './Controllers.ts';
import { LeftMenuMediator } from './controllers/common/LeftMenuMediator.ts';
import { MainCanvasMediator } from './controllers/common/MainCanvasMediator.ts';
import { MainTopMenuMediator } from './controllers/common/MainTopMenuMediator.ts';
import { drawMenu } from './controllers/common/sideMenu.ts';
import { TroubleMediator } from './controllers/common/TroubleMediator.ts';
import { UpdateMediator } from './controllers/common/UpdateMediator.ts';
import { NestMediator } from './controllers/nesting/NestMediator.ts';
import { WatchHotFolderMediator } from './controllers/nesting/WatchHotFolderMediator.ts';
import type { ScreenMediator, ScreenOptions } from './ScreenMediator.ts';
import { screenOf, screens } from './screens.ts';
import { logFeatureUsage } from './usage.ts';

/** In the order in which they begin, and in which they hear an event. */
function createControllers(options: ScreenOptions): Controllers {
  const frame = {
    mainTopMenuMediator: new MainTopMenuMediator(options),
    leftMenuMediator: new LeftMenuMediator(options),
    troubleMediator: new TroubleMediator(options),
    nestMediator: new NestMediator(options),
    watchHotFolderMediator: new WatchHotFolderMediator(options),
    mainCanvasMediator: new MainCanvasMediator(options),
    updateMediator: new UpdateMediator(options),
  };
  const ofScreens = screens
    .flatMap(({ controllers = {} }) => Object.entries(controllers))
    .map(([name, Controller]) => [name, new Controller(options)]);
  return { ...frame, ...(Object.fromEntries(ofScreens) as Omit<Controllers, keyof typeof frame>) };
}

export class AppMediator extends BaseMediator {
  constructor() {
    super();
    const controllers = createControllers({ parent: this });
    const all: readonly (ScreenMediator & { _recreateModal?(): unknown })[] = Object.values(controllers);
    this.setMediators(controllers);
    window.qk.onMediatorEvent(({ event, data }) => this.notificationFromOutside(event, data));
    window.logFeatureUsage = logFeatureUsage;
    whenParsed(() => {
      drawMenu(screens);
      for (const controller of all) controller.init();
      void this.#enterFirstScreen();
    });
    // Added last, so that every screen has its new texts before the settings windows are built again.
    this.addObserver('LanguageChanged', this, () => {
      for (const controller of all) controller._recreateModal?.();
    });
  }

  override get mediators(): Controllers {
    return super.mediators as Controllers;
  }

  override set mediators(controllers: Controllers) {
    super.mediators = controllers;
  }

  async #enterFirstScreen(): Promise<void> {
    const { leftMenuMediator, mainTopMenuMediator } = this.mediators;
    const menu = leftMenuMediator.activeMenu();
    leftMenuMediator.syncPageTitle();
    await mainTopMenuMediator.restoreCachedAuth();
    // The user may have gone to another screen meanwhile.
    if (leftMenuMediator.activeMenu() !== menu) return leftMenuMediator.syncPageTitle();
    await screenOf(menu)?.start?.(this.mediators);
  }
}

function whenParsed(run: () => void): void {
  if (document.readyState === 'loading') document.addEventListener('DOMContentLoaded', run, { once: true });
  else run();
}

declare global {
  interface Window {
    logFeatureUsage: typeof logFeatureUsage;
  }
}

export const mediator = new AppMediator();
