import { html, type Markup } from '../../../../../widgets/markup.ts';

export interface Option {
  /** What the column does when it is pressed, and with which value. */
  readonly does: string;
  readonly value: string;
  /** The page that it is for. */
  readonly page?: number | null;
  readonly label: string;
  /** Stands behind the label: "recommended". */
  readonly mark?: string | false;
  readonly notes?: readonly string[];
  readonly selected: boolean;
  readonly disabled?: boolean;
}

/** One of several ways, of which one at most is taken. */
export function optionButton({ does, value, page, label, mark, notes = [], selected, disabled }: Option): Markup {
  return html`
    <button type="button" class="imp-opt ${selected && 'on'}" aria-pressed="${String(selected)}" ${disabled && 'disabled'}
      data-does="${does}" data-value="${value}" data-page="${page}">
      ${[label, mark].filter(Boolean).join(' · ')}
      ${notes.map((note) => html`<small>${note}</small>`)}
    </button>`;
}
