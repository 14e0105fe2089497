import {
  CREEP_PAPERS,
  type Creep,
  type CreepPaper,
  creepPlan,
  creepThickness,
} from '../../../../shared/impose/creep.ts';
import { validateCreep } from '../../../../shared/impose/presetErrors.ts';
import { t } from '../../../i18nRenderer.ts';
import { build, html } from '../../../widgets/markup.ts';
import { creepCalcText, creepExamplesText } from './imposeText/creep.ts';
import { mm2 } from './imposeText/numbers.ts';

/** As it is being typed: an emptied field is an empty text. */
export interface EditedCreep extends Pick<Creep, 'enabled' | 'paper'> {
  gsm: number | '';
  thickness: number | '';
  manual: number | '' | null;
}

/**
 * One row with the paper and the shift of the innermost sheet, and below it what comes of them. It changes the record
 * that it is given, and says so; whoever owns the record checks and stores it.
 */
export class CreepLine {
  readonly element: HTMLElement;
  readonly #creep: EditedCreep;
  /** Null as long as nobody knows how many pages the book has. */
  #sheets: number | null;
  readonly #onChange: () => void;
  readonly #paper: HTMLSelectElement;
  readonly #value: HTMLInputElement;
  readonly #innermost: HTMLInputElement;
  readonly #toAuto: HTMLButtonElement;

  constructor(creep: EditedCreep, { sheets = null, onChange }: { sheets?: number | null; onChange: () => void }) {
    this.#creep = creep;
    this.#sheets = sheets;
    this.#onChange = onChange;
    this.element = build(html`
      <div class="imp-creep-box">
        <div class="imp-creep-line">
          <label>${t('impose.creep.paperLbl')}
            <select class="imp-sel" data-creep="paper">
              ${CREEP_PAPERS.map((paper) => html`<option value="${paper}" title="${t(`impose.creep.paperDesc.${paper}`)}">${t(`impose.creep.paper.${paper}`)}</option>`)}
            </select>
          </label>
          <span class="unit"><input class="field" type="number" data-creep="value"><i></i></span>
          <label>→ ${t('impose.creep.inner')}
            <span class="unit"><input class="field" type="number" step="0.01" data-creep="innermost" placeholder="${t('impose.creep.autoPh')}"><i>mm</i></span>
          </label>
          <span class="imp-creep-manual">
            <span class="imp-tag">${t('impose.creep.manualTag')}</span>
            <button type="button" class="link" data-creep="toAuto">${t('impose.creep.toAuto')}</button>
          </span>
        </div>
        <p class="imp-creep-calc" role="status"></p>
        <p class="hint"></p>
      </div>`);
    this.#paper = this.#control('paper');
    this.#value = this.#control('value');
    this.#innermost = this.#control('innermost');
    this.#toAuto = this.#control('toAuto');
    this.#paper.value = creep.paper;
    this.#showValue();
    this.#listen();
    this.refresh();
  }

  /** Draws from the record again, for a book of so many sheets if their number is given. */
  refresh(sheets = this.#sheets): void {
    this.#sheets = sheets;
    const creep = this.#creep as Creep; // Empty texts are left only where it is not sound.
    const isManual = creep.manual !== null;
    const isSound = validateCreep({ ...creep, enabled: true }).length === 0;
    const plan = isSound ? creepPlan({ ...creep, enabled: true }, sheets ?? 0) : null;
    if (!isManual) this.#innermost.value = mm2(plan?.max);
    else if (document.activeElement !== this.#innermost) this.#innermost.value = String(creep.manual);
    this.#toAuto.parentElement!.hidden = !isManual;

    const isOn = isSound && creep.enabled;
    const [result, examples] = this.element.querySelectorAll('p');
    result!.textContent = isOn ? creepCalcText(creep, sheets) : '';
    examples!.textContent = isOn && !sheets ? creepExamplesText(creep) : '';
  }

  setDisabled(isOff: boolean): void {
    for (const control of [this.#paper, this.#value, this.#innermost, this.#toAuto]) control.disabled = isOff;
  }

  /** Marks what the errors of these fields are about. */
  setErrors(fields: readonly (string | undefined)[]): void {
    const ofValue = this.#creep.paper === 'thickness' ? 'creepThickness' : 'creepGsm';
    this.#value.classList.toggle('err', fields.includes(ofValue));
    this.#innermost.classList.toggle('err', fields.includes('creepTotal'));
  }

  #control<E extends HTMLElement>(name: string): E {
    return this.element.querySelector<E>(`[data-creep="${name}"]`)!;
  }

  #listen(): void {
    const creep = this.#creep;
    const change = (control: HTMLElement, event: string, take: () => void) =>
      control.addEventListener(event, () => {
        take();
        this.refresh();
        this.#onChange();
      });
    change(this.#paper, 'change', () => this.#choosePaper(this.#paper.value as CreepPaper));
    change(this.#value, 'input', () => {
      creep[creep.paper === 'thickness' ? 'thickness' : 'gsm'] = numberOf(this.#value);
    });
    change(this.#innermost, 'input', () => {
      creep.manual = numberOf(this.#innermost);
    });
    change(this.#toAuto, 'click', () => {
      creep.manual = null;
    });
  }

  /** Who goes on to the thickness starts from that of the paper, so that nothing jumps. */
  #choosePaper(paper: CreepPaper): void {
    const creep = this.#creep;
    const isKnown = validateCreep({ ...creep, enabled: true, manual: null }).length === 0;
    if (paper === 'thickness' && creep.paper !== 'thickness' && isKnown) {
      creep.thickness = Math.round(creepThickness(creep) * 1000) / 1000;
    }
    creep.paper = paper;
    this.#showValue();
  }

  #showValue(): void {
    const { paper, thickness, gsm } = this.#creep;
    const isThickness = paper === 'thickness';
    this.#paper.title = t(`impose.creep.paperDesc.${paper}`);
    this.#value.step = isThickness ? '0.01' : '1';
    this.#value.value = String(isThickness ? thickness : gsm);
    this.#value.nextElementSibling!.textContent = isThickness ? 'mm' : 'g';
  }
}

const numberOf = (field: HTMLInputElement) => (field.value === '' ? '' : Number(field.value));
