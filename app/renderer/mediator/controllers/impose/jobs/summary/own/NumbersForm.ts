/*
 * Edits the page numbering of one job. Every input event reads the whole form into one object,
 * which refresh, the validation and valueFor work from and which build uses to fill new elements.
 * The token buttons write into the format field and then raise an input event themselves, so they
 * take the same path as typing. build must run before refresh.
 */
import { effectiveNumbers, sameNumbers } from '../../../../../../../shared/impose/enginePreset.ts';
import {
  type ImposePreset,
  type NumberPosition,
  normalizeNumbers,
  type PageNumbers,
} from '../../../../../../../shared/impose/preset.ts';
import { validateNumbers } from '../../../../../../../shared/impose/presetErrors.ts';
import { t } from '../../../../../../i18nRenderer.ts';
import { form, numberField, row, textField, toggle } from '../../../../../../widgets/form.ts';
import { type FieldIds, readFields } from '../../../../../../widgets/formValues.ts';
import { build, html } from '../../../../../../widgets/markup.ts';
import { errorsText } from '../../../imposeText/errors.ts';
import type { JobFacts, OwnForm, OwnValue } from './OwnForm.ts';

/**
 * Shared by building and reading, so both sides agree on the names. The position is the odd one
 * out: its radio buttons carry the entry as their common name, not as an id.
 */
const FIELDS: FieldIds<PageNumbers> = {
  enabled: 'imposeOwnNumbered',
  format: 'imposeOwnFormat',
  position: 'imposeOwnPosition',
  marginX: 'imposeOwnMarginX',
  marginY: 'imposeOwnMarginY',
  exclude: 'imposeOwnExclude',
  excludeFromCount: 'imposeOwnExcludeFromCount',
  startPage: 'imposeOwnStartPage',
  start: 'imposeOwnStart',
  size: 'imposeOwnSize',
};

/** As they lie on a right-hand page. */
const POSITIONS: readonly NumberPosition[] = [
  'top-inside',
  'top-center',
  'top-outside',
  'bottom-inside',
  'bottom-center',
  'bottom-outside',
];

/** The page numbers of one file. */
export class NumbersForm implements OwnForm {
  /** As the fields hold it: what is typed as a number is a text until it is sent. */
  #typed: PageNumbers;
  #element!: HTMLElement;
  /** The user has been in the format field, so its caret is where he left it. */
  #hasCaret = false;

  constructor({ job, preset }: JobFacts, switchOn: boolean) {
    const numbers = effectiveNumbers(preset.numbers, job.overrides.numbers);
    // switchOn turns the numbering on whatever the preset and the job say; otherwise the effective
    // value stays.
    this.#typed = { ...numbers, enabled: switchOn || numbers.enabled };
  }

  build(onChange: () => void): HTMLElement {
    const { enabled, format, position, marginX, marginY, exclude, excludeFromCount, startPage, start, size } =
      this.#typed;
    // Values go through String because, after an edit, they may be either numbers or the text that
    // was typed.
    const millimetres = (id: string, value: unknown) => numberField(id, { unit: 'mm', value: String(value) });
    const whole = (id: string, value: unknown) => numberField(id, { step: '1', value: String(value) });
    this.#element = build(html`
      <div class="imp-panel-b">
        ${toggle(FIELDS.enabled, t('impose.panel.numOn'), { checked: enabled })}
        <div class="imp-panel-fields">
          <div>
            <span class="cap">${t('impose.preset.numPosition')}</span>
            <div class="imp-positions" role="radiogroup" aria-label="${t('impose.preset.numPosition')}">
              ${POSITIONS.map(
                (each) => html`
                <label class="imp-posbtn"><input type="radio" name="${FIELDS.position}" value="${each}" ${each === position && 'checked'}>${t(`impose.pos.${each}`)}</label>`,
              )}
            </div>
            <p class="hint">${t('impose.panel.posHint')}</p>
          </div>
          <div>
            <label class="cap" for="${FIELDS.format}">${t('impose.preset.numFormat')}</label>
            ${textField(FIELDS.format, { value: format })}
            <p class="line">
              <button type="button" class="btn sm" data-token="{page}" title="{page}">${t('impose.panel.insPage')}</button>
              <button type="button" class="btn sm" data-token="{total}" title="{total}">${t('impose.panel.insTotal')}</button>
            </p>
          </div>
          <div>
            <span class="cap">${t('impose.preset.numMargin')}</span>
            ${form(
              row(t('impose.panel.offX'), millimetres(FIELDS.marginX, marginX), FIELDS.marginX),
              row(t('impose.panel.offY'), millimetres(FIELDS.marginY, marginY), FIELDS.marginY),
            )}
            <p class="hint">${t('impose.panel.offHint')}</p>
          </div>
          ${form(row(t('impose.preset.numSize'), numberField(FIELDS.size, { unit: 'pt', value: String(size) }), FIELDS.size))}
          <div>
            ${form(
              row(t('impose.panel.startPage'), whole(FIELDS.startPage, startPage), FIELDS.startPage),
              row(t('impose.panel.startNum'), whole(FIELDS.start, start), FIELDS.start),
            )}
            <p class="hint">${t('impose.panel.startHint')}</p>
          </div>
          <div>
            <label class="cap" for="${FIELDS.exclude}">${t('impose.preset.numExclude')}</label>
            ${textField(FIELDS.exclude, { value: exclude, placeholder: t('impose.preset.numExcludeHint') })}
          </div>
          ${toggle(FIELDS.excludeFromCount, t('impose.preset.numExcludeCount'), { checked: excludeFromCount })}
        </div>
      </div>`);
    // One listener on the container is enough, since input events bubble. The object is replaced
    // as a whole, so each key in FIELDS needs its field in the form.
    this.#element.addEventListener('input', () => {
      this.#typed = readFields(FIELDS);
      onChange();
    });
    // A rebuild makes a new format field in which nobody has placed a caret yet.
    this.#hasCaret = false;
    // focusin bubbles, unlike focus, so it can be heard on the container.
    this.#element.addEventListener('focusin', ({ target }) => {
      // Once true it stays true until the next build. Pressing a token button moves the focus
      // away, but the field's last selection still counts.
      this.#hasCaret ||= (target as HTMLElement).id === FIELDS.format;
    });
    this.#element.addEventListener('click', ({ target }) => {
      // closest also finds the button when the click lands on something inside it. Clicks
      // elsewhere give undefined and insert nothing.
      const token = (target as HTMLElement).closest<HTMLElement>('[data-token]')?.dataset['token'];
      if (token) this.#insert(token);
    });
    return this.#element;
  }

  refresh(): void {
    // The switch lies outside this block, so the numbering can be turned on again while the fields
    // are inert.
    this.#element.querySelector<HTMLElement>('.imp-panel-fields')!.inert = !this.#typed.enabled;
  }

  valueFor(preset: ImposePreset): OwnValue {
    // An empty list means valid. With errors the answer is undefined, which keeps the panel from
    // sending anything.
    if (this.#errors().length) return undefined;
    const usual = normalizeNumbers(preset.numbers);
    const numbers = normalizeNumbers(this.#typed, usual);
    // Null where nothing differs from the preset, so the job keeps no numbers of its own.
    return sameNumbers(numbers, usual) ? null : numbers;
  }

  get errors(): string {
    return errorsText(this.#errors());
  }

  #errors() {
    // With the numbering off, a half-typed field is no error and can't block switching it off. The
    // typed values then reach normalizeNumbers without having been validated.
    return this.#typed.enabled ? validateNumbers(this.#typed) : [];
  }

  /** Where the user was typing, else behind it all. */
  #insert(token: string): void {
    const field = this.#element.querySelector<HTMLInputElement>(`#${FIELDS.format}`)!;
    // If the field was never visited, the caret goes to the end: "Page " becomes "Page {page}".
    if (!this.#hasCaret) field.setSelectionRange(field.value.length, field.value.length);
    // Replaces whatever is selected and leaves the caret behind the token, so {page} followed by
    // {total} gives "{page}{total}".
    field.setRangeText(token, field.selectionStart!, field.selectionEnd!, 'end');
    // Also raises focusin, which sets #hasCaret, so the next token goes to the caret.
    field.focus();
    // setRangeText raises no input event. Without this one, #typed would keep the old format and
    // the panel would not hear of the change; it has to bubble to reach the listener on the
    // container.
    field.dispatchEvent(new Event('input', { bubbles: true }));
  }
}
