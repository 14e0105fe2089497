import { makeWayForFiles } from '../../../widgets/fileDrop.ts';
import { coverManagerView } from '../../../widgets/managerView.ts';

export interface AccountMenuParts {
  /** What the user is called, or null. */
  readonly address: () => string | null;
  readonly onLogout: () => void;
}

/** The drop-down under the server light: who is logged in, on which device, and the way out. */
export class AccountMenu {
  readonly #parts: AccountMenuParts;
  readonly #menu = document.getElementById('accountMenu');
  readonly #backdrop = document.getElementById('accountMenuBackdrop');
  readonly #anchor = document.getElementById('moxtrelStatus');
  #isOpen = false;

  constructor(parts: AccountMenuParts) {
    this.#parts = parts;
    document.getElementById('accountMenuLogout')?.addEventListener('click', () => parts.onLogout());
    for (const element of [this.#menu, this.#backdrop]) if (element) makeWayForFiles(element, () => this.close());
    document.addEventListener('click', ({ target }) => {
      const inside = [this.#menu, this.#anchor].some((element) => element?.contains(target as Node));
      if (!inside) this.close();
    });
    document.addEventListener('keydown', ({ key, defaultPrevented }) => {
      const wasForWindow = defaultPrevented; // One that lies above the menu.
      if (key === 'Escape' && !wasForWindow) this.close();
    });
  }

  toggle(): void {
    if (this.#isOpen) this.close();
    else void this.#open();
  }

  close(): void {
    if (!this.#isOpen) return;
    this.#isOpen = false;
    this.#show(false);
    coverManagerView(this, false);
  }

  showAddress(): void {
    if (this.#isOpen) write('accountMenuEmail', this.#parts.address() ?? '—');
  }

  async #open(): Promise<void> {
    coverManagerView(this, true);
    this.#isOpen = true;
    this.showAddress();
    this.#show(true);
    try {
      const { hostname, qkId } = await window.qk.invoke('qk:account:getInfo');
      write('accountMenuDevice', hostname || qkId || '—');
    } catch (error) {
      console.warn('[Header] The name of this device is not known:', error);
    }
  }

  #show(on: boolean): void {
    for (const element of [this.#menu, this.#backdrop]) if (element) element.hidden = !on;
    this.#anchor?.setAttribute('aria-expanded', String(on));
  }
}

function write(id: string, text: string): void {
  const element = document.getElementById(id);
  if (element) element.textContent = text;
}
