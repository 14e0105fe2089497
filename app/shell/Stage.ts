import type { HostView, HostWindow } from '../host/index.ts';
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

  get adminView(): HostView | null {
    return this.#adminView?.page.destroyed ? null : this.#adminView;
  }
  set adminView(view: HostView | null) {
    this.#adminView = view;
  }
}
