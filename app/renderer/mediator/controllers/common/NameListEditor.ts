/*
 * Edits a list of names that lives in `rows`, from which the owner can read the current state.
 * Typing writes straight into a row, while adding and removing change the array and draw all lines
 * afresh. Names are neither trimmed nor checked, so empty and repeated ones stay in `rows`.
 */
import { type TextKey, t } from '../../../i18nRenderer.ts';
import { build, html } from '../../../widgets/markup.ts';

export interface NameRow {
  name: string;
  /** Can neither be changed nor removed. */
  fixed: boolean;
}

export interface NameListOptions {
  readonly placeholder?: string;
  /** One row always stays, if only an empty one. */
  readonly keepsOne?: boolean;
  /** On the buttons. */
  readonly add?: TextKey;
  readonly remove?: TextKey;
}

/** Names under one another, each in a field of its own, to add to and to take from. */
export class NameListEditor {
  rows: NameRow[] = [];
  readonly #container: HTMLElement;
  readonly #options: NameListOptions;

  constructor(container: HTMLElement, options: NameListOptions = {}) {
    this.#container = container;
    this.#options = options;
  }

  /**
   * Copies each row, so that typing does not alter the caller's objects.
   */
  show(rows: readonly NameRow[]): void {
    this.rows = rows.map((row) => ({ ...row }));
    this.#draw();
  }

  #draw(): void {
    const {
      placeholder = '',
      keepsOne,
      add: addKey = 'settings.addLayer',
      remove = 'settings.deleteLayer',
    } = this.#options;
    if (keepsOne && this.rows.length === 0) this.rows.push({ name: '', fixed: false });
    // With `keepsOne` the last remaining row has no remove button.
    const canRemove = !keepsOne || this.rows.length > 1;
    const lines = this.rows.map((row, index) => {
      const line = build(html`
        <div class="line">
          <input class="field" type="text" value="${row.name}" placeholder="${placeholder}" ${row.fixed && 'readonly'}>
          ${!row.fixed && canRemove && html`<button type="button" class="icon-btn danger sign ic-minus" title="${t(remove)}" aria-label="${t(remove)}">−</button>`}
        </div>`);
      line.querySelector('input')!.addEventListener('input', ({ target }) => {
        // No redrawing here, as that would replace the field and take the focus from it while the
        // user types.
        row.name = (target as HTMLInputElement).value;
      });
      line.querySelector('button')?.addEventListener('click', () => {
        // The index dates from the last drawing and still fits, because each change to the length
        // of the list draws the lines again.
        this.rows.splice(index, 1);
        this.#draw();
        // Goes to the row that moved up, or to the new last one: after removing index 2 of three
        // rows, index 1. An emptied list gives -1, which finds no field.
        this.#focusField(Math.min(index, this.rows.length - 1));
      });
      return line;
    });
    const add = build(html`<div><button type="button" class="btn quiet">${t(addKey)}</button></div>`);
    add.firstElementChild!.addEventListener('click', () => {
      this.rows.push({ name: '', fixed: false });
      this.#draw();
      this.#focusField(this.rows.length - 1);
    });
    this.#container.replaceChildren(...lines, add);
  }

  #focusField(index: number): void {
    this.#container.querySelectorAll('input')[index]?.focus();
  }
}
