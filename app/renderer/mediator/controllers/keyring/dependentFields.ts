/*
 * Brings the settings window in line with what its fields hold: which groups are shown, which
 * inputs are locked, and which warnings, examples and colour samples appear. Each call reads the
 * whole form once and works everything out from it, apart from the colour preset, which is read
 * from its list. Nothing is remembered between calls, so it can run after any change and in any
 * order.
 */
import type { Rgb } from '../../../../shared/settingsRecords.ts';
import { t } from '../../../i18nRenderer.ts';
import { element } from '../../../widgets/element.ts';
import { readFields } from '../../../widgets/formValues.ts';
import { cutWarnings, readCutOptions } from './cutOptions.ts';
import { fieldsOf } from './fileNameQuantity.ts';
import type { NestingForm } from './nestingForm.ts';
import { FIELD_IDS } from './settingsPages.ts';

const SAMPLE_NAME = '20250227_4224_50_1_minji.pdf';

/** Shows, locks and explains the fields of the settings window as the others stand at the moment. */
export function showDependentFields(hasNoProfile: boolean): void {
  const form = readFields(FIELD_IDS);
  show('stgRegisterMarkGroup', form.registerMarkEnabled);
  show('stgWhiteUnderSection', form.registerMarkEnabled);
  show('whiteUnderGroup', form.whiteUnderEnabled);
  show('stgQtyRuleOptions', form.qtyRule === 'auto');
  element('stgQtyExample').textContent = quantityExample(form);
  showCutLineFields(form, hasNoProfile);
}

function showCutLineFields(form: NestingForm, hasNoProfile: boolean): void {
  const cut = readCutOptions(form);
  const warnings = cutWarnings(cut);
  // A saved 'qk' stays chosen; saving asks for a profile then.
  element<HTMLInputElement>('stgCutModeQk').disabled = hasNoProfile;
  show('stgCutQkIccNotice', hasNoProfile);
  // Disabling the fieldset locks all inputs inside it, whatever their own state.
  element<HTMLFieldSetElement>('stgCutQkGroup').disabled = !cut.isQk;
  element<HTMLInputElement>('stgCutWidthMm').disabled = cut.widthMode !== 'custom';

  show('stgCutWidthWarn', warnings.width);
  // The three number fields are needed only for a colour that is not in the presets.
  show('stgCutRgbCustomRow', element<HTMLSelectElement>('stgCutRgbPreset').value === 'custom');
  show('stgCutRgbError', warnings.colour);
  paint('stgCutRgbPreview', cut.rgb);

  show('stgCutMarkRgbRow', cut.markMode === 'outline');
  paint('stgCutMarkRgbPreview', cut.markRgb);
  show('stgCutMarkError', warnings.mark !== null);
  // Null empties the text, so no old message is left behind.
  element('stgCutMarkError').textContent = warnings.mark && t(warnings.mark);
  show('stgCutMarkWidthWarn', warnings.markWidth);
  show('stgCutMarkNotice', warnings.markUse);
}

/** The rule at work on a file name: the field that counts stands in brackets. */
function quantityExample({ qtyDelimiter, qtyPosition }: NestingForm): string {
  // Positions count from 1. An empty or unreadable position, or 0, becomes 4, so the index is 3,
  // and with '_' the sample has its fourth field marked as [1]. A position past the last field
  // marks nothing and gives '?' as the quantity.
  const delimiter = qtyDelimiter || '_';
  const index = (Number.parseInt(qtyPosition, 10) || 4) - 1;
  const fields = fieldsOf(SAMPLE_NAME, delimiter);
  const marked = fields.map((field, at) => (at === index ? `[${field}]` : field)).join(delimiter);
  return t('settings.qtyExample', { name: `${SAMPLE_NAME} → ${marked}`, qty: fields[index] ?? '?' });
}

function show(id: string, on: boolean): void {
  element(id).hidden = !on;
}

/** An invalid colour leaves the last valid one. */
function paint(id: string, colour: Rgb | null): void {
  if (colour) element(id).style.background = `rgb(${colour.r} ${colour.g} ${colour.b})`;
}
