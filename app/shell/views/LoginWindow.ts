import type { Host, HostWindow } from '../../host/index.ts';
import { SerialQueue } from '../../shared/serial.ts';
import { loadQuietly } from './outside.ts';

/** The window for the page that a login in the browser hands back. */
export class LoginWindow {
  #window: HostWindow | null = null;
  readonly #requests = new SerialQueue();

  constructor(private readonly host: Host) {}

  show(address: string): Promise<void> {
    return this.#requests.run(async () => {
      if (this.#window && !this.#window.destroyed) this.#window.bringToFront();
      else this.#window = await this.host.openWindow({ title: 'Moxtrel', width: 1280, height: 800 });
      void loadQuietly(this.#window.page, address);
    });
  }
}
