import type { HostView, HostWindow, Unsubscribe } from '../index.ts';
import type { ChromiumPage } from './page/ChromiumPage.ts';
import type { ShellWindow } from './shell/ShellWindow.ts';

export class ChromiumWindow implements HostWindow {
  constructor(
    readonly shell: ShellWindow,
    readonly page: ChromiumPage,
  ) {}

  get destroyed(): boolean {
    return this.shell.target.gone;
  }

  get focused(): boolean {
    return this.shell.state.focused;
  }

  get contentSize(): { width: number; height: number } {
    const { width, height } = this.shell.state;
    return { width, height };
  }

  setTitle(title: string): void {
    void title;
  }
  bringToFront(): void {}
  setFullScreen(): void {}
  setProgress(): void {}
  attachView(_view: HostView): void {}
  detachView(_view: HostView): void {}

  onResize(listener: () => void): Unsubscribe {
    return this.shell.onStateChanged(listener);
  }

  onClosed(listener: () => void): Unsubscribe {
    return this.shell.onClosed(listener);
  }

  async close(): Promise<void> {
    await this.shell.target.send('Page.close');
  }
}
