import { t } from '../../../i18nRenderer.ts';
import { build, Markup } from '../../../widgets/markup.ts';
import { putInOrder } from '../../../widgets/putInOrder.ts';
import { bindQuantity } from '../../../widgets/quantity.ts';
import { letRowsBeMoved } from '../../../widgets/rowOrder.ts';

export interface PartListEvents {
  quantityChanged(uuid: string, quantity: number): void;
  /** Without it rows cannot be chosen. */
  opened?(uuid: string): void;
  deleteAsked(uuid: string): void;
  /** Pressed was a button with this `data-action`. */
  acted?(uuid: string, action: string): void;
  /** The user has put the rows in this order; without it they stay where they are. */
  moved?(uuids: string[]): void;
  /** Tab leads from the last quantity to the first, and Shift+Tab back. */
  readonly tabGoesRound?: boolean;
}

const ROW = '.thumb-item';
const QUANTITY = '.thumb-quantity-input';

/**
 * The rows of the part list. It can be drawn again at any time: ticks, focus and loaded thumbnails stay.
 *
 * For the keyboard the whole list is one stop on the way of Tab, its entrance: from there arrows, Home and End lead to
 * the other rows, and left and right to what a row holds. Quantities alone are filled in one after another with Tab;
 * Escape leads from there back to the row.
 */
export class PartListView {
  readonly #list: HTMLElement;
  readonly #events: PartListEvents;
  /** The rows by the markup they were made of. */
  #drawn = new Map<string, HTMLElement>();
  #isDrawing = false;
  /** The part whose row had the focus last. */
  #entrance = '';
  /** The part that the preview shows. */
  #opened = '';

  constructor(list: HTMLElement, events: PartListEvents) {
    this.#list = list;
    this.#events = events;
    list.tabIndex = -1; // It takes the focus over from its last row.
    list.addEventListener('focusin', ({ target }) => this.#focusCame(target));
    list.addEventListener('click', (event) => this.#clicked(event));
    list.addEventListener('keydown', (event) => this.#keyPressed(event));
    list.addEventListener('error', ({ target }) => this.#replacePicture(target), { capture: true });
    if (!events.moved) return;
    letRowsBeMoved(list, {
      rows: ROW,
      type: 'text/x-thumb-uuid',
      idOf: uuidOf,
      onMoved: () => events.moved?.(this.#rows.map(uuidOf)),
    });
  }

  /** The parts whose boxes the user has ticked, from top to bottom. */
  get ticked(): string[] {
    return this.#rows.filter((row) => boxOf(row).matches(':checked:enabled')).map(uuidOf);
  }

  tickAll(on: boolean): void {
    for (const box of this.#rows.map(boxOf)) if (!box.disabled) box.checked = on;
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
      row.classList.toggle('selected', uuidOf(row) === this.#opened);
      const quantity = quantityOf(row);
      if (quantity && quantity.value !== quantity.defaultValue) quantity.value = quantity.defaultValue;
      if (uuidOf(row) !== focus?.uuid) continue;
      if (!row.contains(document.activeElement)) focusAgain(controlsOf(row)[focus.control]);
      // Whoever has just emptied the field or selected its number types a new one next; it must not land behind the old one.
      if (quantity && focus.isEmptied) quantity.value = '';
      if (focus.isSelected) quantity?.select();
    }
    this.#markEntrance();
    if (focus) this.#keepFocus(focus.line);
  }

  /** Takes single rows away. */
  remove(uuids: readonly string[]): void {
    const focus = this.#focusedControl();
    for (const row of this.#rows) if (uuids.includes(uuidOf(row))) row.remove();
    this.#markEntrance();
    if (focus) this.#keepFocus(focus.line);
  }

  /** The new form of a row keeps the tick and the thumbnail of the old one. */
  #build(text: string, before: ReadonlyMap<string, HTMLElement>): HTMLElement {
    const row = build(new Markup(text));
    if (!row.matches(ROW)) return row;
    const uuid = uuidOf(row);
    const field = quantityOf(row);
    if (field) {
      bindQuantity(field, (quantity) => {
        if (!this.#isDrawing) this.#events.quantityChanged(uuid, quantity);
      });
    }
    const old = before.get(uuid);
    if (!old) return row;
    if (!boxOf(row).disabled) boxOf(row).checked = boxOf(old).matches(':checked:enabled');
    const picture = old.querySelector('img');
    if (picture?.naturalWidth) row.querySelector('img')?.replaceWith(picture);
    return row;
  }

  get #rows(): HTMLElement[] {
    return [...this.#list.querySelectorAll<HTMLElement>(ROW)];
  }

  /**
   * The thumbnail of a part that is being prepared may still come. The next drawing builds the row again, and with it
   * tries the thumbnail again.
   */
  #replacePicture(target: EventTarget | null): void {
    if (!(target instanceof HTMLImageElement)) return;
    const row = target.closest(ROW);
    target.replaceWith(row?.matches('.processing') ? '' : t('thumb.noImage'));
    for (const [text, drawn] of this.#drawn) if (drawn === row) this.#drawn.delete(text);
  }

  // ---- Focus and keys ------------------------------------------------------------------------

  #focusedControl() {
    const focused = document.activeElement;
    const row = rowAround(focused);
    if (!row || !this.#list.contains(row)) return null;
    const number = focused === quantityOf(row) ? quantityOf(row)?.value : undefined;
    return {
      uuid: uuidOf(row),
      line: this.#rows.indexOf(row),
      control: controlsOf(row).indexOf(focused as HTMLElement),
      isEmptied: number === '',
      isSelected: !!number && String(getSelection()) === number,
    };
  }

  /** When the row with the focus has gone, the one that took its place gets it. */
  #keepFocus(line: number): void {
    if (this.#list.contains(document.activeElement)) return;
    const rows = this.#rows;
    (rows[Math.min(line, rows.length - 1)] ?? this.#list).focus();
  }

  #focusCame(target: EventTarget | null): void {
    const row = rowAround(target);
    if (!row || uuidOf(row) === this.#entrance) return;
    this.#entrance = uuidOf(row);
    this.#markEntrance();
  }

  #markEntrance(): void {
    const rows = this.#rows;
    const entrance = rows.find((row) => uuidOf(row) === this.#entrance) ?? rows[0];
    for (const row of rows) row.tabIndex = row === entrance ? 0 : -1;
  }

  #keyPressed(event: KeyboardEvent): void {
    const { target, key } = event;
    const row = rowAround(target);
    if (!row || !(target instanceof HTMLElement) || event.isComposing) return;
    if (event.ctrlKey || event.altKey || event.metaKey) return;
    const goal = target.matches(QUANTITY) ? this.#goalFromQuantity(row, event) : this.#goalFromRow(row, target, key);
    if (goal) {
      event.preventDefault();
      goTo(goal);
    } else if (target === row) {
      this.#rowKeyPressed(row, event);
    }
  }

  /** The arrows, Home and End belong to the number. */
  #goalFromQuantity(row: HTMLElement, { key, shiftKey }: KeyboardEvent): HTMLElement | undefined {
    if (key === 'Escape') return row;
    if (key !== 'Tab') return undefined;
    const fields = [...this.#list.querySelectorAll<HTMLElement>(`${QUANTITY}:enabled`)];
    const field = quantityOf(row)!;
    const next = fields[fields.indexOf(field) + (shiftKey ? -1 : 1)];
    return next ?? (this.#events.tabGoesRound ? fields.at(shiftKey ? -1 : 0) : field);
  }

  #goalFromRow(row: HTMLElement, control: HTMLElement, key: string): HTMLElement | undefined {
    const rows = this.#rows;
    const controls = controlsOf(row).filter((one) => !one.matches(':disabled'));
    const [line, place] = [rows.indexOf(row), controls.indexOf(control)];
    const goals: Partial<Record<string, HTMLElement | undefined>> = {
      ArrowUp: rows[line - 1],
      ArrowDown: rows[line + 1],
      Home: rows[0],
      End: rows.at(-1),
      ArrowLeft: controls.at(place - 1), // From the row itself to its last control, behind the quantity.
      ArrowRight: controls[place + 1],
      Escape: row,
    };
    return goals[key];
  }

  #rowKeyPressed(row: HTMLElement, event: KeyboardEvent): void {
    const { key } = event;
    const quantity = quantityOf(row);
    if (/^\d$/.test(key) && quantity) goTo(quantity); // The digit is typed there.
    if (key === 'Enter') this.#open(row);
    if (key === ' ') boxOf(row).click();
    if (key === 'Enter' || key === ' ') event.preventDefault();
  }

  #clicked({ target }: MouseEvent): void {
    const row = rowAround(target);
    if (!row || target instanceof HTMLInputElement) return;
    const button = target instanceof Element ? target.closest('button') : null;
    const action = button?.dataset['action'];
    if (!button) this.#open(row);
    else if (!action) this.#events.deleteAsked(uuidOf(row));
    else {
      this.#choose(row, button);
      this.#events.acted?.(uuidOf(row), action);
    }
  }

  #open(row: HTMLElement): void {
    if (!this.#events.opened) return;
    this.#choose(row);
    this.#events.opened(uuidOf(row));
  }

  /** Marks the row, and the button in it that was pressed. */
  #choose(row: HTMLElement, button?: HTMLButtonElement): void {
    this.#opened = uuidOf(row);
    for (const other of this.#rows) other.classList.toggle('selected', other === row);
    for (const other of this.#list.querySelectorAll('[data-action]')) other.classList.toggle('on', other === button);
  }
}

const rowAround = (target: EventTarget | null) => (target instanceof Element ? target.closest<HTMLElement>(ROW) : null);
const uuidOf = (row: HTMLElement) => row.dataset['uuid'] ?? '';
const boxOf = (row: HTMLElement) => row.querySelector<HTMLInputElement>('[type=checkbox]')!;
const quantityOf = (row: HTMLElement) => row.querySelector<HTMLInputElement>(QUANTITY);
const controlsOf = (row: HTMLElement) => [row, ...row.querySelectorAll<HTMLElement>('input, button')];

function goTo(control: HTMLElement): void {
  control.focus();
  if (control instanceof HTMLInputElement && control.matches(QUANTITY)) control.select();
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
