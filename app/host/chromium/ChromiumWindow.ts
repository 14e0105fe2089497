import { setTimeout as pause } from 'node:timers/promises';
import type { HostView, HostWindow, Unsubscribe } from '../index.ts';
import { ChromiumView } from './ChromiumView.ts';
import type { ChromiumPage } from './page/ChromiumPage.ts';
import type { ShellWindow } from './shell/ShellWindow.ts';

/** A window that may have the focus has it by then. */
const FOCUS_MS = 300;

export class ChromiumWindow implements HostWindow {
  #title = '';
  #progress = '';
  #view: ChromiumView | undefined;

  constructor(
    private readonly shell: ShellWindow,
    readonly page: ChromiumPage,
    /** Nobody waits for what is done to a window; a failure is told to the log. */
    private readonly report: (work: Promise<unknown>) => void,
  ) {}

  get destroyed(): boolean {
    return this.shell.target.gone;
  }

  get contentSize(): { width: number; height: number } {
    const { width, height } = this.shell.state;
    return { width, height };
  }

  isFocused(): Promise<boolean> {
    return this.shell.isFocused();
  }

  setTitle(title: string): void {
    this.#title = title;
    this.#showTitle();
  }

  bringToFront(): void {
    this.#do(async () => {
      const { windowState } = await this.shell.bounds();
      if (windowState === 'minimized') await this.shell.setBounds({ windowState: 'normal' });
      await this.shell.target.send('Page.bringToFront');
      // Windows lets no program in the background come to the front by itself; a window that is restored does.
      if (process.platform !== 'win32' || windowState === 'fullscreen') return;
      await pause(FOCUS_MS);
      if (await this.isFocused()) return;
      await this.shell.setBounds({ windowState: 'minimized' });
      await this.shell.setBounds({ windowState: 'normal' });
      if (windowState === 'maximized') await this.shell.setBounds({ windowState });
    });
  }

  minimize(): void {
    this.#do(() => this.shell.setBounds({ windowState: 'minimized' }));
  }

  setFullScreen(on: boolean): void {
    this.#do(() => this.shell.setBounds({ windowState: on ? 'fullscreen' : 'normal' }));
  }

  /** The browser has no progress on the taskbar for us: it is told in the title, which the taskbar shows. */
  setProgress(progress: number | 'indeterminate' | null, state: 'normal' | 'error' = 'normal'): void {
    const told = typeof progress === 'number' ? `${Math.round(progress * 100)} %` : '…';
    this.#progress = progress === null ? '' : `${state === 'error' ? '⚠ ' : ''}${told} – `;
    this.#showTitle();
  }

  attachView(view: HostView): void {
    if (!(view instanceof ChromiumView) || view.page.frame.window !== this.shell) {
      throw new Error('A view can be attached to the main window only');
    }
    if (this.#view !== view) this.#view?.show(false);
    this.#view = view;
    view.show(true);
  }

  detachView(view: HostView): void {
    if (this.#view !== view) return;
    this.#view.show(false);
    this.#view = undefined;
  }

  onResize(listener: () => void): Unsubscribe {
    return this.shell.onResized(listener);
  }

  onClosed(listener: () => void): Unsubscribe {
    return this.shell.onClosed(listener);
  }

  async close(): Promise<void> {
    if (this.destroyed) return;
    const closed = new Promise<void>((resolve) => this.shell.onClosed(resolve));
    await this.shell.target.send('Page.close');
    await closed;
  }

  #showTitle(): void {
    this.#do(() => this.shell.call('setTitle', this.#progress + this.#title));
  }

  #do(work: () => Promise<unknown>): void {
    if (!this.destroyed) this.report(work());
  }
}
