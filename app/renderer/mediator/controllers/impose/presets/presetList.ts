import type { ImposePreset } from '../../../../../shared/impose/preset.ts';
import { t } from '../../../../i18nRenderer.ts';
import { html, type Markup } from '../../../../widgets/markup.ts';
import { sizeText } from '../imposeText/numbers.ts';

export interface PresetList {
  presets: readonly ImposePreset[];
  defaultId: string | null;
  /** What is being edited, with its name as it is typed; without an id it is new, and stands last. */
  edited: Pick<ImposePreset, 'id' | 'name'>;
}

/** Buttons carry the preset's id as `data-preset`; that for a new one carries none. */
export function presetList({ presets, defaultId, edited }: PresetList): Markup {
  const isDefault = ({ id }: ImposePreset) => id === defaultId;
  return html`
    <div class="imp-listhead">
      ${t('impose.preset.listTitle')} <span>${presets.length}</span>
      <button type="button" class="imp-btn sm push" id="presetNew" data-preset="">${t('impose.preset.new')}</button>
    </div>
    <div class="imp-joblist">
      ${presets.map((preset) => item(preset.id === edited.id ? edited : preset, summaryOf(preset), preset.id === edited.id, isDefault(preset)))}
      ${!edited.id && item(edited, t('impose.preset.unsaved'), true)}
    </div>`;
}

function item({ id, name }: PresetList['edited'], summary: string, isEdited: boolean, isDefault = false): Markup {
  const label = labelOf(name);
  return html`
    <button type="button" class="imp-job ${isEdited && 'sel'}" id="${`presetItem-${id}`}" data-preset="${id}" aria-current="${String(isEdited)}">
      <span class="line">
        <span class="cut" title="${label}">${label}</span>
        ${isDefault && html`<span class="imp-tag">${t('impose.preset.default')}</span>`}
      </span>
      <span class="cut sub" title="${summary}">${summary}</span>
    </button>`;
}

/** How the list calls a preset, also while its name is being typed. */
export const labelOf = (name: string) => name || t('impose.preset.newName');

/** "Saddle stitch · 2 copies · 450×320 · numbers on" */
function summaryOf({ method, saddle, cutstack, sheet, numbers }: ImposePreset): string {
  const isSaddle = method === 'saddle';
  const grid = cutstack.auto ? t('impose.preset.auto') : `${cutstack.cols}×${cutstack.rows}`;
  return [
    t(`impose.method.${method}`),
    isSaddle && saddle.duplicate && t('impose.preset.dupShort'),
    isSaddle && saddle.creep.enabled && t('impose.creep.title'),
    method === 'cutstack' && grid,
    sizeText(sheet.w, sheet.h),
    t(numbers.enabled ? 'impose.preset.numOn' : 'impose.preset.numOff'),
  ]
    .filter(Boolean)
    .join(' · ');
}
