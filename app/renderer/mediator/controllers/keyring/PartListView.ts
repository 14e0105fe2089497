/*
 * Draws the rows of a part list and reports what the user does with them through `PartListEvents`.
 * The listeners for clicks, keys and broken pictures sit on the list element, so they outlive the
 * rows, which `draw` replaces as a whole. What must survive a drawing is taken from the old rows
 * first and given to the new ones by uuid, since rows may have moved, come or gone. The class
 * keeps no list of parts: ticks and order are read from the page when they are needed.
 */
import { build, html, type Markup } from '../../../widgets/markup.ts';
import { bindQuantity } from '../../../widgets/quantity.ts';
import { letRowsBeMoved } from '../../../widgets/rowOrder.ts';

export interface PartListEvents {
  quantityChanged(uuid: string, quantity: number): void;
  opened(uuid: string): void;
  deleteAsked(uuid: string): void;
  /** The user has put the rows in this order. */
  moved(uuids: string[]): void;
  /** Escape: the focus leaves the quantities, which Tab only follows up and down. */
  left(): void;
}

const QUANTITY = '.thumb-quantity-input';

/** The rows of the part list. It can be drawn again at any time: ticks, focus and loaded thumbnails stay. */
export class PartListView {
  readonly #list: HTMLElement;
  readonly #events: PartListEvents;
  /**
   * True only while `draw` swaps the rows; quantities reported during that time are not passed on.
   */
  #isDrawing = false;

  constructor(list: HTMLElement, events: PartListEvents) {
    this.#list = list;
    this.#events = events;
    list.addEventListener('click', (event) => this.#clicked(event));
    list.addEventListener('keydown', (event) => this.#keyPressed(event));
    // Error events of pictures do not bubble, so the list can hear them only in the capture phase.
    list.addEventListener('error', ({ target }) => replacePicture(target), { capture: true });
    letRowsBeMoved(list, {
      rows: '.thumb-item',
      type: 'text/x-thumb-uuid',
      idOf: uuidOf,
      onMoved: () => events.moved(this.#rows.map(uuidOf)),
    });
  }

  /** The parts whose boxes are ticked, from top to bottom. */
  get ticked(): string[] {
    return this.#rows.filter((row) => boxOf(row).checked).map(uuidOf);
  }

  tickAll(on: boolean): void {
    for (const row of this.#rows) boxOf(row).checked = on;
  }

  draw(rows: readonly Markup[]): void {
    // Ticks, pictures and focus must be read before the rows are replaced; afterwards they are
    // lost.
    const ticked = new Set(this.ticked);
    const pictures = new Map(this.#rows.map((row) => [uuidOf(row), row.querySelector('img')]));
    const focus = this.#focusedControl();

    this.#isDrawing = true; // A field that is taken away in the middle of typing reports that it was left.
    // The div only holds the rows together for `build`; its children go into the list without it.
    this.#list.replaceChildren(...build(html`<div>${rows}</div>`).children);
    this.#isDrawing = false;

    for (const row of this.#rows) {
      const uuid = uuidOf(row);
      boxOf(row).checked = ticked.has(uuid);
      const picture = pictures.get(uuid);
      // `naturalWidth` is 0 until a picture has loaded, and stays 0 when it fails. So only a
      // finished picture is put in place of the new one, which spares loading it again.
      if (picture?.naturalWidth) row.querySelector('img')?.replaceWith(picture);
      // The quantity fields are new after each drawing and have to be bound again.
      bindQuantity(quantityOf(row), (quantity) => {
        if (!this.#isDrawing) this.#events.quantityChanged(uuid, quantity);
      });
      if (uuid === focus?.uuid) focusAgain(controlsOf(row)[focus.control]);
    }
  }

  get #rows(): HTMLElement[] {
    return [...this.#list.querySelectorAll<HTMLElement>('.thumb-item')];
  }

  #focusedControl() {
    const focused = document.activeElement;
    const row = focused?.closest<HTMLElement>('.thumb-item');
    if (!row || !this.#list.contains(row)) return null;
    // The place among the controls of the row, where 0 is the row itself. Focus on anything else
    // gives -1, for which `draw` finds no control and sets no focus.
    return { uuid: uuidOf(row), control: controlsOf(row).indexOf(focused as HTMLElement) };
  }

  #clicked({ target }: MouseEvent): void {
    const row = target instanceof Element ? target.closest<HTMLElement>('.thumb-item') : null;
    // Tick boxes and quantity fields handle their own clicks; these must not open the part.
    if (!row || target instanceof HTMLInputElement) return;
    // Any button in a row means delete, so a second kind of button would have to be told apart
    // here.
    if (target instanceof HTMLButtonElement) this.#events.deleteAsked(uuidOf(row));
    else this.#open(row);
  }

  #open(row: HTMLElement): void {
    for (const other of this.#rows) other.classList.toggle('selected', other === row);
    this.#events.opened(uuidOf(row));
  }

  #keyPressed(event: KeyboardEvent): void {
    const { target, key } = event;
    // Keys pressed while an input method is composing text belong to that text.
    if (!(target instanceof HTMLElement) || event.isComposing) return;
    // Only when the row itself has the focus: Enter or a space in one of its fields bubbles up to
    // here too, but must not open the part. The default is prevented because a space would scroll
    // the page.
    if (target.matches('.thumb-item') && (key === 'Enter' || key === ' ')) {
      event.preventDefault();
      this.#open(target);
    }
    if (!target.matches(QUANTITY)) return;
    if (key === 'Escape') this.#events.left();
    if (key !== 'Tab') return;
    // Prevented at both ends as well: with three fields, Tab in the last asks for index 3, finds
    // none, and the focus stays. Escape is the way out.
    event.preventDefault();
    const fields = [...this.#list.querySelectorAll<HTMLInputElement>(`${QUANTITY}:enabled`)];
    const next = fields[fields.indexOf(target as HTMLInputElement) + (event.shiftKey ? -1 : 1)];
    next?.focus();
    next?.select();
  }
}

const uuidOf = (row: HTMLElement) => row.dataset['uuid'] ?? '';
/**
 * Each row must hold a tick box and a quantity field; `draw` and the getters rely on it without
 * checking.
 */
const boxOf = (row: HTMLElement) => row.querySelector<HTMLInputElement>('[type=checkbox]')!;
const quantityOf = (row: HTMLElement) => row.querySelector<HTMLInputElement>(QUANTITY)!;
const controlsOf = (row: HTMLElement) => [row, ...row.querySelectorAll<HTMLElement>('input, button')];

function focusAgain(control: HTMLElement | undefined): void {
  control?.focus({ preventScroll: true });
  if (!control?.matches(QUANTITY)) return;
  // Only a value that changes puts the cursor behind the last digit, where typing goes on.
  const field = control as HTMLInputElement;
  const { value } = field;
  field.value = '';
  field.value = value;
}

function replacePicture(target: EventTarget | null): void {
  // The row then has no picture to carry over, so the next drawing tries to load it again.
  if (target instanceof HTMLImageElement) target.replaceWith('No Image');
}
