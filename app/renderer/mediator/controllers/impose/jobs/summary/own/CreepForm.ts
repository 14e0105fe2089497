/*
 * Edits the creep of one job on a private object that starts from the preset's value and the job's
 * own. The switch writes to this object and the CreepLine receives the same one, so what is set
 * outlives a rebuild of the elements. build has to come before refresh, which needs the line and
 * the elements made there. valueFor reduces the object to what differs from the preset.
 */
import { effectiveCreep, normalizeCreep, sameCreep } from '../../../../../../../shared/impose/creep.ts';
import type { ImposePreset } from '../../../../../../../shared/impose/preset.ts';
import { validateCreep } from '../../../../../../../shared/impose/presetErrors.ts';
import { t } from '../../../../../../i18nRenderer.ts';
import { toggle } from '../../../../../../widgets/form.ts';
import { build, html } from '../../../../../../widgets/markup.ts';
import { CreepLine, type EditedCreep } from '../../../CreepLine.ts';
import { errorsText } from '../../../imposeText/errors.ts';
import type { JobFacts, OwnForm, OwnValue } from './OwnForm.ts';

/** How far the inner sheets of one stitched book move. */
export class CreepForm implements OwnForm {
  readonly #creep: EditedCreep;
  #element!: HTMLElement;
  #line!: CreepLine;

  constructor({ job, preset }: JobFacts, switchOn: boolean) {
    const creep = effectiveCreep(preset.saddle.creep, job.overrides.creep);
    // A new object, because the switch writes into it later. switchOn can only turn the setting
    // on: with false, the effective value decides.
    this.#creep = { ...creep, enabled: switchOn || creep.enabled };
  }

  build(onChange: () => void, { saddleSheets }: JobFacts): HTMLElement {
    this.#element = build(html`
      <div class="imp-panel-b">
        ${toggle('imposeOwnCreep', t('impose.creep.title'), { checked: this.#creep.enabled })}
        <div class="imp-panel-fields">
          <p class="hint">${t('impose.creep.help')}</p>
          <p class="hint">${t('impose.creep.helpOther')}</p>
        </div>
      </div>`);
    this.#line = new CreepLine(this.#creep, { sheets: saddleSheets, onChange });
    this.#fields.prepend(this.#line.element);
    this.#switch.addEventListener('change', () => {
      this.#creep.enabled = this.#switch.checked;
      onChange();
    });
    return this.#element;
  }

  refresh({ saddleSheets, creepUnsupported }: JobFacts): void {
    const { enabled } = this.#creep;
    // Locked only while it is off. A job that already has creep switched on can still switch it
    // off, but not on again afterwards.
    this.#switch.disabled = creepUnsupported && !enabled;
    this.#switch.title = this.#switch.disabled ? t('impose.creep.engineOld') : '';
    this.#fields.inert = !enabled;
    this.#line.refresh(saddleSheets);
    this.#line.setErrors(validateCreep(this.#creep).map(({ field }) => field));
  }

  valueFor(preset: ImposePreset): OwnValue {
    // Errors come first, so that invalid input gives undefined and never passes for null, which
    // would mean "same as the preset".
    if (this.errors) return undefined;
    const usual = normalizeCreep(preset.saddle.creep);
    // Both sides are normalized before they are compared, so a mere difference in notation does
    // not count as a setting of its own.
    const creep = normalizeCreep(this.#creep, usual);
    return sameCreep(creep, usual) ? null : { ...creep };
  }

  get errors(): string {
    return errorsText(validateCreep(this.#creep));
  }

  get #switch(): HTMLInputElement {
    return this.#element.querySelector('#imposeOwnCreep')!;
  }

  get #fields(): HTMLElement {
    return this.#element.querySelector('.imp-panel-fields')!;
  }
}
