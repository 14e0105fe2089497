import type { HostPage, HostView, HostWindow } from '../host/index.ts';
import { originOf } from '../shared/address.ts';
import { webService } from '../shared/webService.ts';
import type { Stage } from './context.ts';

/** Forgets by itself what was destroyed. */
export class LiveStage implements Stage {
  #mainWindow: HostWindow | null = null;
  #managerView: HostView | null = null;
  #adminView: HostView | null = null;

  get mainWindow(): HostWindow | null {
    return this.#mainWindow?.destroyed ? null : this.#mainWindow;
  }
  set mainWindow(window: HostWindow | null) {
    this.#mainWindow = window;
  }

  get managerView(): HostView | null {
    return this.#managerView?.page.destroyed ? null : this.#managerView;
  }
  set managerView(view: HostView | null) {
    this.#managerView = view;
  }

  get managerPage(): HostPage | null {
    const page = this.managerView?.page;
    return page && originOf(page.url) === webService.origin ? page : null;
  }

  get adminView(): HostView | null {
    return this.#adminView?.page.destroyed ? null : this.#adminView;
  }
  set adminView(view: HostView | null) {
    this.#adminView = view;
  }
}
