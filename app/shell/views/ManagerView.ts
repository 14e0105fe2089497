import type { HostPage } from '../../host/index.ts';
import type { ManagerInsets } from '../../shared/channels/index.ts';
import type { SerialQueue } from '../../shared/serial.ts';
import { webService } from '../../shared/webService.ts';
import type { ShellContext } from '../context.ts';
import type { HandoffIdentity } from '../login/AdminLogin.ts';
import { boundsWithin, type Insets, insetsAfter, PAGE_INSETS } from './layout.ts';
import { keepWindowsInside, loadQuietly, VIEW_USER_AGENT } from './outside.ts';

const DRAG_HINT_MS = 100;

/** What follows the manager page as it loads, reloads and goes. */
export interface ManagerPageFollower {
  managerNavigating(): void;
  managerStoppedLoading(): void;
  managerClosed(): void;
}

/** The web service's customer-intake manager inside the main window. */
export class ManagerView {
  #insets: Insets = PAGE_INSETS;
  #lastDragHint = Number.NEGATIVE_INFINITY;

  constructor(
    private readonly shell: ShellContext,
    private readonly follower: ManagerPageFollower,
    private readonly identity: () => HandoffIdentity,
    private readonly steps: SerialQueue,
  ) {}

  open(insets: ManagerInsets | undefined): Promise<void> {
    return this.steps.run(async () => {
      if (!this.shell.stage.mainWindow) return;
      this.#insets = insetsAfter(this.#insets, insets);
      if (this.shell.stage.managerView) this.attach();
      else await this.build();
    });
  }

  show(): Promise<void> {
    return this.steps.run(() => this.attach());
  }

  /** The page stays loaded. */
  hide(): Promise<void> {
    return this.steps.run(() => {
      const { mainWindow, managerView } = this.shell.stage;
      if (managerView) mainWindow?.detachView(managerView);
    });
  }

  close(): Promise<void> {
    return this.steps.run(async () => {
      const { mainWindow, managerView } = this.shell.stage;
      if (!managerView) return;
      mainWindow?.detachView(managerView);
      this.shell.stage.managerView = null;
      await managerView.page.destroy();
    });
  }

  keepFreeBelow(bottom: number): void {
    const insets = insetsAfter(this.#insets, { bottom });
    if (insets.bottom === this.#insets.bottom) return;
    this.#insets = insets;
    this.layOut();
  }

  layOut(): void {
    const { mainWindow, managerView } = this.shell.stage;
    if (mainWindow) managerView?.setBounds(boundsWithin(mainWindow.contentSize, this.#insets));
  }

  /** Files are dragged over the manager page, which covers the window's own drop areas. */
  forwardDragHint(): void {
    const now = performance.now();
    if (now - this.#lastDragHint < DRAG_HINT_MS) return;
    this.#lastDragHint = now;
    this.shell.stage.mainWindow?.page.send('mediator:event', { event: 'IntakeDirectDragHint', data: {} });
  }

  private async build(): Promise<void> {
    const { host, runtime, stage } = this.shell;
    const view = await host.createView({
      script: 'manager',
      arguments: { 'qk-version': runtime.version },
      partition: 'persist:manager',
      userAgent: VIEW_USER_AGENT,
      background: '#111111',
    });
    const { page } = view;
    stage.managerView = view;
    this.attach();
    page.onLoaded(() => this.welcome(page));
    page.onNavigating(() => this.follower.managerNavigating());
    page.onStoppedLoading(() => this.follower.managerStoppedLoading());
    page.onDestroyed(() => this.follower.managerClosed());
    page.setNavigationRule((target) => !/^file:/i.test(target));
    keepWindowsInside(this.shell, page, webService.origin);
    void loadQuietly(page, webService.managerPage);
  }

  private attach(): void {
    const { mainWindow, managerView } = this.shell.stage;
    if (!mainWindow || !managerView) return;
    mainWindow.attachView(managerView);
    this.layOut();
  }

  /** Dresses a loaded page for the window and tells it who works here. Only the web service may learn that. */
  private async welcome(page: HostPage): Promise<void> {
    // Both steps fail when the page has already gone on to the next one, which gets its own welcome.
    await page.insertStyle('html{background-color:#111111;}').catch(() => undefined);
    const { companyId, qkId } = this.identity();
    const lang = this.shell.translation.currentLanguage() || 'ko';
    const handoff = JSON.stringify({ source: 'qk-bridge', companyId, qkId, lang });
    await page.runScript(handOffScript(handoff)).catch(() => undefined);
  }
}

function handOffScript(handoff: string): string {
  return `if (location.origin === ${JSON.stringify(webService.origin)}) {
    window.__QK_HANDOFF__ = ${handoff};
    window.postMessage(window.__QK_HANDOFF__, location.origin);
  }`;
}
