import type { HostWindow } from '../../host/index.ts';
import { SerialQueue } from '../../shared/serial.ts';
import { webService } from '../../shared/webService.ts';
import type { ShellContext } from '../context.ts';
import { keepWindowsInside, loadQuietly } from './outside.ts';

/** The window for the page that a login in the browser hands back. */
export class LoginWindow {
  #window: HostWindow | null = null;
  readonly #requests = new SerialQueue();

  constructor(private readonly shell: ShellContext) {}

  show(address: string): Promise<void> {
    return this.#requests.run(async () => {
      if (this.#window && !this.#window.destroyed) this.#window.bringToFront();
      else this.#window = await this.open();
      void loadQuietly(this.#window.page, address);
    });
  }

  private async open(): Promise<HostWindow> {
    const window = await this.shell.host.openWindow({ title: 'Moxtrel', width: 1280, height: 800 });
    keepWindowsInside(this.shell, window.page, webService.origin);
    return window;
  }
}
