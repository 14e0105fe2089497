/*
 * Edits the trimmed size and bleed of one job in two modes. In automatic mode the fields follow
 * the size found by the last run and the job has no trim of its own; any typing switches to the
 * typed values. The button back to automatic only sets the flag and reports a change, and the
 * refresh that follows it fills the fields. build must run before refresh.
 */
import type { ImposePreset } from '../../../../../../../shared/impose/preset.ts';
import { validatePreset } from '../../../../../../../shared/impose/presetErrors.ts';
import { t } from '../../../../../../i18nRenderer.ts';
import { numberField } from '../../../../../../widgets/form.ts';
import { type FieldIds, fillFields, readFields } from '../../../../../../widgets/formValues.ts';
import { build, html } from '../../../../../../widgets/markup.ts';
import { mm2 } from '../../../imposeText/numbers.ts';
import { foundBase } from '../foundBase.ts';
import type { JobFacts, OwnForm, OwnValue } from './OwnForm.ts';

/**
 * Text, as the fields hold it; valueFor turns it into numbers.
 */
type Sizes = Record<'w' | 'h' | 'bleed', string>;

const FIELDS: FieldIds<Sizes> = { w: 'imposeOwnWidth', h: 'imposeOwnHeight', bleed: 'imposeOwnBleed' };

/** How large the pages of one file are when they have been cut. */
export class TrimForm implements OwnForm {
  #isAuto: boolean;
  #typed: Sizes;
  #element!: HTMLElement;

  constructor(facts: JobFacts) {
    const { trim } = facts.job.overrides;
    this.#isAuto = !trim;
    // The job's own trim wins. Otherwise the found size lies over the preset's: with a preset
    // width of 210 and a found width of 205, the field starts from 205, and what was not found
    // stays as in the preset.
    this.#typed = asTyped(trim ?? foundSize(facts));
  }

  build(onChange: () => void): HTMLElement {
    const millimetres = (name: keyof Sizes) => numberField(FIELDS[name], { unit: 'mm', value: this.#typed[name] });
    this.#element = build(html`
      <div class="imp-panel-b">
        <div>
          <label class="cap" for="${FIELDS.w}">${t('impose.side.trimSize')}</label>
          <div class="line">${millimetres('w')}×${millimetres('h')}</div>
        </div>
        <div>
          <label class="cap" for="${FIELDS.bleed}">${t('impose.side.bleed')}</label>
          ${millimetres('bleed')}
        </div>
        <p class="hint">${t('impose.side.trimHint')}</p>
        <button type="button" class="btn" id="imposeOwnTrimAuto">${t('impose.side.detectAuto')}</button>
      </div>`);
    this.#element.addEventListener('input', () => {
      // A single keystroke is enough to leave automatic mode, even if the value ends up the same.
      this.#isAuto = false;
      this.#typed = readFields(FIELDS);
      onChange();
    });
    this.#toAuto.addEventListener('click', () => {
      this.#isAuto = true;
      onChange();
    });
    return this.#element;
  }

  refresh(facts: JobFacts): void {
    this.#toAuto.disabled = this.#isAuto;
    // Typed values are left alone, so news of the job can't overwrite them while the user is
    // editing.
    if (!this.#isAuto) return;
    this.#typed = asTyped(foundSize(facts)); // After a change of the trim, the next run finds it anew.
    fillFields(FIELDS, this.#typed);
  }

  valueFor(): OwnValue {
    // Comes before the error check: automatic mode is always valid and takes back the job's own
    // trim.
    if (this.#isAuto) return null;
    if (this.errors) return undefined;
    const { w, h, bleed } = this.#typed;
    // Number runs only on text that has passed the validation above; "210" becomes 210.
    return { auto: false, w: Number(w), h: Number(h), bleed: Number(bleed) };
  }

  get errors(): string {
    // Only the trim is handed over, so errors about other parts of a preset are filtered out.
    const errors = validatePreset({ trim: this.#typed }).filter(({ field }) => field === 'trim' || field === 'bleed');
    return !this.#isAuto && errors.length ? t('impose.err.trimSize') : '';
  }

  get #toAuto(): HTMLButtonElement {
    return this.#element.querySelector('#imposeOwnTrimAuto')!;
  }
}

/**
 * Partial, because the found size and the preset are merged and a value may be absent from both.
 */
type Size = Partial<ImposePreset['trim']>;

/** What the last run found, else what the preset says. */
const foundSize = ({ job, preset }: JobFacts): Size => ({ ...preset.trim, ...foundBase(job) });

const asTyped = ({ w, h, bleed }: Size): Sizes => ({ w: mm2(w), h: mm2(h), bleed: mm2(bleed) });
