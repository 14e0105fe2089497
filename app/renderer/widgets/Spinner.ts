import { type TextKey, t } from '../i18nRenderer.ts';
import { html, type Markup } from './markup.ts';
import { coverPage } from './pageCover.ts';

export interface SpinnerParts {
  /** Colour of the dot before the text: a running nesting is red, files on their way are orange. */
  readonly dot: keyof typeof DOT_COLOURS;
  /** Id of a `spinnerStrip` that shows it; without one it covers the whole window. */
  readonly strip?: string;
  /** Ends the spinner after this time without a `progress` call. */
  readonly stallMs?: number;
  readonly onStall?: () => void;
}

type TextValues = Parameters<typeof t>[1];

const DOT_COLOURS = { red: 'var(--stop)', orange: 'var(--warn)', green: 'var(--done)' };

/** One line for work in progress that leaves the page to the user. */
export function spinnerStrip(id: string): Markup {
  return html`<div class="strip spinner-strip" id="${id}" role="status"><p></p></div>`;
}

/**
 * Work in progress, with the seconds it has taken so far. All spinners that cover the window share the one overlay of
 * the page, so each only ever ends what it has shown itself.
 */
export class Spinner {
  readonly #parts: SpinnerParts;
  #shown = false;
  #started = 0;
  #ticker: ReturnType<typeof setInterval> | undefined;
  #stall: ReturnType<typeof setTimeout> | undefined;

  constructor(parts: SpinnerParts) {
    this.#parts = parts;
  }

  get isShown(): boolean {
    return this.#shown;
  }

  /** Takes the key of its text, since the language may change meanwhile. A second call counts from 0 again. */
  show(textKey: TextKey, values?: TextValues): void {
    this.#shown = false; // So the seconds begin anew.
    this.goOn(textKey, values);
    this.#watch();
  }

  /**
   * Names the next step of the same work: its seconds go on. Work that was not shown yet begins with it, and does not
   * count as stalled however long it takes.
   */
  goOn(textKey: TextKey, values?: TextValues): void {
    if (!this.#shown) this.#started = performance.now();
    this.#shown = true;
    const write = () => {
      const seconds = Math.floor((performance.now() - this.#started) / 1000);
      this.#place?.classList.add('active'); // A strip may have been drawn anew with its page.
      this.#write(t(textKey, values), this.#parts.dot, `${seconds}${t('nest.seconds')}`);
    };
    clearInterval(this.#ticker);
    this.#ticker = setInterval(write, 1000);
    write();
    if (!this.#parts.strip) coverPage(this, true);
  }

  /** Something has moved on: the time after which the work counts as stalled begins again. */
  progress(): void {
    if (this.#stall) this.#watch();
  }

  #watch(): void {
    clearTimeout(this.#stall);
    const { stallMs, onStall } = this.#parts;
    if (!stallMs) return;
    this.#stall = setTimeout(() => {
      this.hide();
      onStall?.();
    }, stallMs);
  }

  /** Stops the count and shows another text in its place. */
  say(text: string, dot = this.#parts.dot): void {
    clearInterval(this.#ticker);
    this.#write(text, dot);
  }

  hide(): void {
    if (!this.#shown) return;
    this.#shown = false;
    clearInterval(this.#ticker);
    clearTimeout(this.#stall);
    this.#stall = undefined;
    this.#place?.classList.remove('active');
    if (!this.#parts.strip) coverPage(this, false);
  }

  get #place(): HTMLElement | null {
    return document.getElementById(this.#parts.strip ?? 'nestingSpinnerOverlay');
  }

  #write(text: string, dot: keyof typeof DOT_COLOURS, time = ''): void {
    const line = this.#place?.querySelector('p');
    if (!line) return;
    delete line.dataset['i18n']; // From here on the spinner says what stands there.
    // A screen reader reads out what changes, but must not count the seconds aloud.
    if (line.childElementCount === 0)
      line.innerHTML = '<span class="mark">●</span> <span></span> <span aria-hidden="true"></span>';
    const [mark, said, counted] = line.children as HTMLCollectionOf<HTMLElement>;
    mark!.style.color = DOT_COLOURS[dot];
    if (said!.textContent !== text) said!.textContent = text;
    counted!.textContent = time;
  }
}
