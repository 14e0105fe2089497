/** Rows of a settings form; labels stand left, fields right. */
import { html, Markup } from './markup.ts';

export interface Choice {
  readonly value: string;
  readonly label: string;
  readonly title?: string;
}

export function form(...rows: Markup[]): Markup {
  return html`<div class="form">${rows}</div>`;
}

/** Rows that are shown and hidden together. */
export function group(id: string, ...rows: Markup[]): Markup {
  return html`<div class="form wide" id="${id}">${rows}</div>`;
}

/** A label with its field; `id` names the field that a click on the label reaches. */
export function row(label: string, field: Markup, id?: string): Markup {
  return id ? html`<label for="${id}">${label}</label>${field}` : html`<span class="label">${label}</span>${field}`;
}

/** The line between two groups of rows. */
export const divider = new Markup('<hr>');

export function textField(id: string, { value = '', placeholder = '' } = {}): Markup {
  return html`<input class="field" type="text" id="${id}" value="${value}" placeholder="${placeholder}">`;
}

export function numberField(
  id: string,
  {
    unit = '',
    value = '',
    min = '',
    max = '',
    step = 'any',
  }: Partial<Record<'unit' | 'min' | 'max' | 'step' | 'value', string>> = {},
): Markup {
  const field = html`<input class="field" type="number" id="${id}" value="${value}" min="${min}" max="${max}" step="${step}">`;
  return unit
    ? html`<span class="unit short">${field}<i>${unit}</i></span>`
    : html`<span class="short">${field}</span>`;
}

export function selectField(id: string, choices: readonly Choice[]): Markup {
  return html`<select class="field" id="${id}">${choices.map(option)}</select>`;
}

export function option({ value, label, title }: Choice): Markup {
  return html`<option value="${value}" title="${title ?? ''}">${label}</option>`;
}

/** A folder that is chosen, not typed. */
export function pathField(id: string, browse: { id: string; label: string }, placeholder = ''): Markup {
  return html`
    <div class="line">
      <input class="field" type="text" readonly id="${id}" placeholder="${placeholder}">
      <button type="button" class="btn" id="${browse.id}">${browse.label}</button>
    </div>`;
}

/** What a setting does, in a line; more of it unfolds. */
export function help(line: string, more: { readonly label: string; readonly text: string }): Markup {
  return html`<div class="hint help">${line} <details><summary>${more.label}</summary><p class="lines">${more.text}</p></details></div>`;
}

export function checkBox(id: string, label: string): Markup {
  return html`<label class="check"><input type="checkbox" id="${id}">${label}</label>`;
}

/** Unless it is given, its id is made of the group's name and the value: `cutMode`, `original`: `cutModeOriginal`. */
export function radio(
  name: string,
  value: string,
  label: string | Markup,
  { disabled = false, id = name + value.charAt(0).toUpperCase() + value.slice(1) } = {},
): Markup {
  return html`<label class="check"><input type="radio" id="${id}" name="${name}" value="${value}" ${disabled && 'disabled'}>${label}</label>`;
}

/** What a choice is called, and beside it what that means. */
export function explained(name: string, meaning: string): Markup {
  return html`<span><strong>${name}</strong> <span class="muted">— ${meaning}</span></span>`;
}

/** Several fields or boxes under one another beside one label. */
export function stack(...fields: Markup[]): Markup {
  return html`<div class="stack">${fields}</div>`;
}

/** For what is on or off at once, and not only when a window is saved. */
export function toggle(id: string, label: string, { checked = false, disabled = false } = {}): Markup {
  return html`<label class="imp-switch"><input type="checkbox" id="${id}" ${checked && 'checked'} ${disabled && 'disabled'}><i></i>${label && html`<span>${label}</span>`}</label>`;
}
