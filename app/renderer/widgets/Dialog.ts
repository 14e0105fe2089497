import { t } from '../i18nRenderer.ts';
import { coverManagerView } from './managerView.ts';
import { build, html, Markup } from './markup.ts';

export interface DialogTab {
  /** The tab button carries it as `data-tab`, its page as `data-page`. */
  readonly id: string;
  readonly label: string | Markup;
  readonly body: Markup;
}

export interface DialogParts {
  /** Id of the whole window with its cover; a window that still carries it closes and goes. */
  readonly id: string;
  readonly title: string;
  /** Stands below the title. What carries `data-tab` in it opens that tab. */
  readonly lead?: Markup;
  /** Either one page, or several under tabs; the first is open at the start. */
  readonly body: Markup | readonly DialogTab[];
  /** The buttons of the foot, the primary one last. */
  readonly buttons: Markup;
  readonly small?: boolean;
  /** Without title line: the body is a question that says it all. The title is still read out. */
  readonly plain?: boolean;
  /** One of the `--z-…` layers, for a window that must lie above a settings window. */
  readonly layer?: string;
  /** A click beside the window closes it too. Not for windows with typed-in values. */
  readonly closesOutside?: boolean;
  /** After ×, Escape, a click beside the window, and `close`. */
  readonly onClose?: () => void;
}

/**
 * A window above the page: title with ×, tabs, a body that scrolls, a foot that stays. It is built hidden; its owner
 * finds the fields in `element` and binds them. While it is open the focus stays inside, Escape closes the topmost
 * window, and afterwards the focus goes back to where it was.
 */
export class Dialog {
  readonly element: HTMLElement;
  readonly #parts: DialogParts;
  #focusBefore: Element | null = null;
  /** Where the mouse button went down: text that is selected in the window may end beside it. */
  #pressed: EventTarget | null = null;

  constructor(parts: DialogParts) {
    this.#parts = parts;
    openDialogs.find(({ element }) => element.id === parts.id)?.close();
    document.getElementById(parts.id)?.remove();
    this.element = build(markupOf(parts));
    if (parts.layer) this.element.style.zIndex = `var(${parts.layer})`;
    this.element.addEventListener('pointerdown', ({ target }) => {
      this.#pressed = target;
    });
    this.element.addEventListener('click', (event) => this.#clicked(event));
    document.body.append(this.element);
  }

  get isOpen(): boolean {
    return this.element.classList.contains('active');
  }

  open(): void {
    if (this.isOpen) return;
    this.#focusBefore = document.activeElement;
    document.body.append(this.element); // Among windows of one layer the last in the page lies on top.
    this.element.classList.add('active');
    this.#count(true);
    const fields = this.#focusables();
    (fields.find((field) => !field.closest('header')) ?? fields[0])?.focus();
  }

  close(): void {
    if (!this.isOpen) return;
    this.element.classList.remove('active');
    this.#count(false);
    if (this.#focusBefore instanceof HTMLElement) this.#focusBefore.focus();
    this.#parts.onClose?.();
  }

  /** Takes the window off the page, open or not, without `onClose`. */
  remove(): void {
    if (this.isOpen) this.#count(false);
    this.element.remove();
  }

  /** The hint stands in the tooltip. */
  setTitle(title: string, hint = ''): void {
    const [header, frame] = [this.element.querySelector('header'), this.element.querySelector('[role=dialog]')];
    const text = header?.querySelector<HTMLElement>('.cut');
    if (text) {
      text.textContent = title;
      text.title = hint;
    }
    frame?.setAttribute('aria-label', title);
  }

  get tab(): string {
    return this.element.querySelector<HTMLElement>('.tab.active')?.dataset['tab'] ?? '';
  }

  showTab(id: string): void {
    for (const tab of this.element.querySelectorAll<HTMLElement>('.tab')) {
      const chosen = tab.dataset['tab'] === id;
      tab.classList.toggle('active', chosen);
      tab.setAttribute('aria-selected', String(chosen));
    }
    for (const page of this.element.querySelectorAll<HTMLElement>('[data-page]'))
      page.hidden = page.dataset['page'] !== id;
    this.element.querySelector('.window-body')!.scrollTop = 0;
  }

  /** From the last field to the first and back, never out into the page below. */
  keepFocusInside(event: KeyboardEvent): void {
    const fields = this.#focusables();
    const [first, last] = [fields[0], fields.at(-1)];
    const current = document.activeElement;
    const outside = !this.element.contains(current);
    if (event.shiftKey ? outside || current === first : outside || current === last) {
      event.preventDefault();
      (event.shiftKey ? last : first)?.focus();
    }
  }

  #count(isOpen: boolean): void {
    if (isOpen) openDialogs.push(this);
    else openDialogs.splice(openDialogs.indexOf(this), 1);
    coverManagerView(this, isOpen);
  }

  #clicked({ target, detail }: MouseEvent): void {
    if (!(target instanceof Element)) return;
    // The second click of a double click is for the button that has opened the window.
    const isBeside = target === this.element && this.#pressed === target && detail < 2;
    const tab = target.closest<HTMLElement>('[data-tab]');
    if (tab) this.showTab(tab.dataset['tab'] ?? '');
    if (target.closest('[data-close]') || (this.#parts.closesOutside && isBeside)) this.close();
  }

  #focusables(): HTMLElement[] {
    const fields = [...this.element.querySelectorAll<HTMLElement>('button, input, select, textarea, a[href], summary')];
    return fields.filter((field) => !field.matches(':disabled') && field.checkVisibility());
  }
}

/** In the order in which they were opened. */
const openDialogs: Dialog[] = [];

function topmostDialog(): Dialog | undefined {
  const layer = ({ element }: Dialog) => Number(getComputedStyle(element).zIndex);
  return openDialogs.toSorted((one, other) => layer(one) - layer(other)).at(-1);
}

document.addEventListener('keydown', (event) => {
  const topmost = topmostDialog();
  if (!topmost || event.isComposing) return;
  if (event.key === 'Escape') {
    event.preventDefault();
    event.stopImmediatePropagation(); // One press closes one thing: the screen below has keys of its own.
    topmost.close();
  }
  if (event.key === 'Tab') topmost.keepFocusInside(event);
});

function markupOf({ id, title, lead, body, buttons, small, plain }: DialogParts): Markup {
  const close = html`<button type="button" class="icon-btn sign ic-close" data-close title="${t('common.close')}" aria-label="${t('common.close')}">×</button>`;
  return html`
    <div class="cover" id="${id}">
      <div class="window ${small && 'small'}" role="dialog" aria-modal="true" aria-label="${title}">
        ${!plain && html`<header><span class="cut">${title}</span>${close}${lead}</header>`}
        ${!(body instanceof Markup) && html`<div class="tabs" role="tablist">${body.map(tabButton)}</div>`}
        <div class="window-body">${body instanceof Markup ? body : body.map(tabPage)}</div>
        <footer>${buttons}</footer>
      </div>
    </div>`;
}

function tabButton({ id, label }: DialogTab, index: number): Markup {
  const first = index === 0;
  return html`<button type="button" role="tab" class="tab ${first && 'active'}" data-tab="${id}" aria-selected="${String(first)}">${label}</button>`;
}

function tabPage({ id, body }: DialogTab, index: number): Markup {
  return html`<div role="tabpanel" data-page="${id}" ${index > 0 && new Markup('hidden')}>${body}</div>`;
}
