import { build, Markup } from '../../../widgets/markup.ts';
import { bindQuantity } from '../../../widgets/quantity.ts';
import { letRowsBeMoved } from '../../../widgets/rowOrder.ts';

export interface PartListEvents {
  quantityChanged(uuid: string, quantity: number): void;
  /** Without it rows cannot be chosen. */
  opened?(uuid: string): void;
  deleteAsked(uuid: string): void;
  /** The user has put the rows in this order. */
  moved(uuids: string[]): void;
  /** Escape: the focus leaves the quantities, which Tab only follows up and down. */
  left(): void;
}

const ROW = '.thumb-item';
const QUANTITY = '.thumb-quantity-input';

/** The rows of the part list. It can be drawn again at any time: ticks, focus and loaded thumbnails stay. */
export class PartListView {
  readonly #list: HTMLElement;
  readonly #events: PartListEvents;
  /** The rows by the markup they were made of. */
  #drawn = new Map<string, HTMLElement>();
  #isDrawing = false;

  constructor(list: HTMLElement, events: PartListEvents) {
    this.#list = list;
    this.#events = events;
    list.addEventListener('click', (event) => this.#clicked(event));
    list.addEventListener('keydown', (event) => this.#keyPressed(event));
    list.addEventListener('error', ({ target }) => this.#replacePicture(target), { capture: true });
    letRowsBeMoved(list, {
      rows: ROW,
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

  /**
   * Rows that look the same as before are left alone: with hundreds of parts, drawing all of them again would be felt
   * while typing.
   */
  draw(rows: readonly Markup[]): void {
    const focus = this.#focusedControl();
    const before = new Map(this.#rows.map((row) => [uuidOf(row), row]));
    this.#drawn = new Map(rows.map(({ text }) => [text, this.#drawn.get(text) ?? this.#build(text, before)]));

    this.#isDrawing = true; // A field that is taken away in the middle of typing reports that it was left.
    putInOrder(this.#list, [...this.#drawn.values()]);
    this.#isDrawing = false;

    for (const row of this.#rows) {
      row.classList.remove('selected');
      const quantity = quantityOf(row);
      if (quantity.value !== quantity.defaultValue) quantity.value = quantity.defaultValue;
      if (uuidOf(row) !== focus?.uuid) continue;
      if (!row.contains(document.activeElement)) focusAgain(controlsOf(row)[focus.control]);
      // Whoever has just emptied the field types a new number next; it must not land behind the old one.
      if (focus.isEmptied) quantity.value = '';
    }
  }

  /** The new form of a row keeps the tick and the thumbnail of the old one. */
  #build(text: string, before: ReadonlyMap<string, HTMLElement>): HTMLElement {
    const row = build(new Markup(text));
    if (!row.matches(ROW)) return row;
    const uuid = uuidOf(row);
    bindQuantity(quantityOf(row), (quantity) => {
      if (!this.#isDrawing) this.#events.quantityChanged(uuid, quantity);
    });
    const old = before.get(uuid);
    if (!old) return row;
    boxOf(row).checked = boxOf(old).checked;
    const picture = old.querySelector('img');
    if (picture?.naturalWidth) row.querySelector('img')?.replaceWith(picture);
    return row;
  }

  get #rows(): HTMLElement[] {
    return [...this.#list.querySelectorAll<HTMLElement>(ROW)];
  }

  /** The next drawing builds the row again, and with it tries the thumbnail again. */
  #replacePicture(target: EventTarget | null): void {
    if (!(target instanceof HTMLImageElement)) return;
    const row = target.closest(ROW);
    target.replaceWith('No Image');
    for (const [text, drawn] of this.#drawn) if (drawn === row) this.#drawn.delete(text);
  }

  #focusedControl() {
    const focused = document.activeElement;
    const row = focused?.closest<HTMLElement>(ROW);
    if (!row || !this.#list.contains(row)) return null;
    return {
      uuid: uuidOf(row),
      control: controlsOf(row).indexOf(focused as HTMLElement),
      isEmptied: focused === quantityOf(row) && quantityOf(row).value === '',
    };
  }

  #clicked({ target }: MouseEvent): void {
    const row = target instanceof Element ? target.closest<HTMLElement>(ROW) : null;
    if (!row || target instanceof HTMLInputElement) return;
    if (target instanceof HTMLButtonElement) this.#events.deleteAsked(uuidOf(row));
    else this.#open(row);
  }

  #open(row: HTMLElement): void {
    if (!this.#events.opened) return;
    for (const other of this.#rows) other.classList.toggle('selected', other === row);
    this.#events.opened(uuidOf(row));
  }

  #keyPressed(event: KeyboardEvent): void {
    const { target, key } = event;
    if (!(target instanceof HTMLElement) || event.isComposing) return;
    if (target.matches(ROW) && (key === 'Enter' || key === ' ')) {
      event.preventDefault();
      this.#open(target);
    }
    if (!target.matches(QUANTITY)) return;
    if (key === 'Escape') this.#events.left();
    if (key !== 'Tab') return;
    event.preventDefault();
    const fields = [...this.#list.querySelectorAll<HTMLInputElement>(`${QUANTITY}:enabled`)];
    const next = fields[fields.indexOf(target as HTMLInputElement) + (event.shiftKey ? -1 : 1)];
    next?.focus();
    next?.select();
  }
}

const uuidOf = (row: HTMLElement) => row.dataset['uuid'] ?? '';
const boxOf = (row: HTMLElement) => row.querySelector<HTMLInputElement>('[type=checkbox]')!;
const quantityOf = (row: HTMLElement) => row.querySelector<HTMLInputElement>(QUANTITY)!;
const controlsOf = (row: HTMLElement) => [row, ...row.querySelectorAll<HTMLElement>('input, button')];

/** Makes these the children of the list. Those that stand right stay untouched, and keep the focus. */
function putInOrder(list: HTMLElement, children: readonly HTMLElement[]): void {
  const wanted = new Set<Element>(children);
  for (const child of [...list.children]) if (!wanted.has(child)) child.remove();
  let next = list.firstElementChild;
  for (const child of children) {
    if (child === next) next = next.nextElementSibling;
    else list.insertBefore(child, next);
  }
}

function focusAgain(control: HTMLElement | undefined): void {
  control?.focus({ preventScroll: true });
  if (!control?.matches(QUANTITY)) return;
  // Only a value that changes puts the cursor behind the last digit, where typing goes on.
  const field = control as HTMLInputElement;
  const { value } = field;
  field.value = '';
  field.value = value;
}
