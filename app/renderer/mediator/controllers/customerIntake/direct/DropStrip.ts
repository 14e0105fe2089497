/*
 * Draws the bar that takes files and tells what became of them. The owner sets a message with
 * `say` and reports drags above the manager page with `expand`; drags above the bar itself come in
 * through `followFileDrags`. Message, expansion and sign-in state together decide the markup,
 * which `draw` replaces as a whole. Changes between the two heights are reported through
 * `onHeight`.
 */
import { DIRECT_MAX_FILES } from '../../../../../shared/intake/directIntake.ts';
import { t } from '../../../../i18nRenderer.ts';
import { element } from '../../../../widgets/element.ts';
import { followFileDrags } from '../../../../widgets/fileDrop.ts';
import { html, type Markup } from '../../../../widgets/markup.ts';
import { onceSeenFor } from '../../../../widgets/toast.ts';
import { loginButton, messageLine, type StripMessage } from './stripMessage.ts';

const HEIGHT = 40;
const HEADER_HEIGHT = 64;
/** Without a sign of the files for so long, they are no longer dragged above the window. */
const EXPAND_HOLD_MS = 600;
const EXPAND_CHECK_MS = 100;
const MESSAGE_MS = 15_000;
const ADDED_MESSAGE_MS = 2 * MESSAGE_MS;

export interface DropStripParts {
  readonly isSignedIn: () => boolean;
  readonly onFiles: (files: File[]) => void;
  readonly isManagerOpen: () => boolean;
  /** Without the manager page the whole screen takes files. */
  readonly showCover: () => void;
  /** The manager page has to leave more room, or less. */
  readonly onHeight: (height: number) => void;
  readonly pick: () => void;
  readonly login: () => void;
  readonly openFolder: (id: string) => void;
  readonly openResult: (id: string) => void;
}

/**
 * The bar below the manager page that takes files. Over that page files can't be dropped: while they are dragged there,
 * the bar grows towards them.
 */
export class DropStrip {
  readonly #parts: DropStripParts;
  readonly #strip = element('intakeDirectStrip');
  #message: StripMessage | null = null;
  #isExpanded = false;
  #expandCheck: ReturnType<typeof setInterval> | undefined;
  #lastDrag = 0;

  constructor(parts: DropStripParts) {
    this.#parts = parts;
    // One listener on the bar itself: `draw` replaces everything inside, so listeners on the
    // buttons would be lost. `closest` also finds the button when the click lands on an element
    // within it.
    this.#strip.addEventListener('click', ({ target }) => {
      const does = (target as HTMLElement).closest<HTMLElement>('[data-does]')?.dataset['does'];
      if (does) this.#act(does);
    });
    followFileDrags(this.#strip, {
      onOver: () => this.#filesAbove(),
      onLeave: () => this.#highlight(false),
      onDrop: (files) => {
        this.collapse();
        parts.onFiles(files);
      },
    });
  }

  get isShown(): boolean {
    return !this.#strip.hidden;
  }

  /**
   * Gives 0 for a hidden bar, so that nothing is kept free for it, otherwise 40 or the expanded
   * height.
   */
  get height(): number {
    if (!this.isShown) return 0;
    return this.#isExpanded ? this.#expandedHeight() : HEIGHT;
  }

  show(on: boolean): void {
    // Collapsing first stops the timer and lets the next showing start at the low height.
    if (!on) this.collapse();
    this.#strip.hidden = !on;
    this.draw();
  }

  /** Files are dragged over the manager page. */
  expand(): void {
    // A further call just renews the time; the timer is started once. With the last sign at 1000
    // ms, the first check later than 1600 ms collapses the bar.
    this.#lastDrag = performance.now();
    this.#setExpanded(true);
    this.#expandCheck ??= setInterval(() => {
      if (performance.now() - this.#lastDrag > EXPAND_HOLD_MS) this.collapse();
    }, EXPAND_CHECK_MS);
  }

  collapse(): void {
    clearInterval(this.#expandCheck);
    // Has to be emptied, as `expand` starts a timer only when none is noted here.
    this.#expandCheck = undefined;
    this.#highlight(false);
    this.#setExpanded(false);
  }

  say(message: StripMessage | null): void {
    this.#message = message;
    const life = message?.kind === 'added' ? ADDED_MESSAGE_MS : MESSAGE_MS;
    if (message)
      onceSeenFor(life, () => {
        // A newer message may have taken the place by then; comparing the objects keeps the old
        // timer from removing it.
        if (this.#message === message) this.say(null);
      });
    this.draw();
  }

  draw(): void {
    this.#strip.innerHTML = html`<i class="ic ic-import s"></i>${this.#content()}`.text;
  }

  /**
   * The first case that fits wins: the expanded bar, then a message, then the request to sign in,
   * then the hint with the link for choosing files.
   */
  #content(): Markup {
    const isSignedIn = this.#parts.isSignedIn();
    if (this.#isExpanded) {
      return html`
        <strong>${t(isSignedIn ? 'intakeDirect.dropHere' : 'intakeDirect.loginNeeded')}</strong>
        <span>${t('intakeDirect.dropSub', { max: DIRECT_MAX_FILES })}</span>`;
    }
    // A request to sign in is outdated once the user has done so. It is passed over here although
    // it is still stored.
    const isSignedInSince = isSignedIn && this.#message?.kind === 'login';
    if (this.#message && !isSignedInSince) {
      const close = t('common.close');
      return html`
        ${messageLine(this.#message)}
        <button type="button" class="icon-btn sm sign ic-close" data-does="clear" title="${close}" aria-label="${close}">×</button>`;
    }
    if (!isSignedIn) {
      return html`<span>${t('intakeDirect.label')} · ${t('intakeDirect.loginNeeded')}</span>${loginButton()}`;
    }
    return html`
      ${t('intakeDirect.stripHint')} <span>·</span>
      <button type="button" class="link" data-does="pick">${t('intakeDirect.stripAdd')}</button>`;
  }

  #act(does: string): void {
    const { pick, login, openFolder, openResult } = this.#parts;
    // Taken from the message at the time of the click; without an id the folder and result buttons
    // do nothing.
    const id = this.#message?.kind === 'added' ? this.#message.id : undefined;
    if (does === 'pick') pick();
    if (does === 'login') login();
    if (does === 'clear') this.say(null);
    if (does === 'folder' && id) openFolder(id);
    if (does === 'result' && id) openResult(id);
  }

  #filesAbove(): void {
    if (!this.#parts.isManagerOpen()) {
      this.#parts.showCover();
      return;
    }
    // Files that have reached the bar count as a sign too, otherwise the check would collapse it
    // under the pointer.
    this.#lastDrag = performance.now();
    this.#highlight(true);
  }

  #highlight(on: boolean): void {
    this.#strip.classList.toggle('over', on);
  }

  #setExpanded(on: boolean): void {
    // Drag signs repeat, and without this each would report the height and redraw the bar.
    if (on === this.#isExpanded) return;
    this.#isExpanded = on;
    this.#strip.classList.toggle('expanded', on);
    this.#strip.style.height = on ? `${this.#expandedHeight()}px` : '';
    // `height` depends on `#isExpanded`, so it is read after the change.
    this.#parts.onHeight(this.height);
    this.draw();
  }

  /**
   * Takes 40% of the room below the header, held between 160 and 320 px. A parent of 700 px gives
   * 636 * 0.4 = 254; one of 900 px would give 334 and is cut to 320; one of 400 px would give 134
   * and is raised to 160. A parent without height counts as 700.
   */
  #expandedHeight(): number {
    const room = (this.#strip.parentElement?.clientHeight || 700) - HEADER_HEIGHT;
    return Math.round(Math.min(320, Math.max(160, room * 0.4)));
  }
}
