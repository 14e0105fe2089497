/*
 * Translates the state of the settings form into enabled, hidden and status texts in the window.
 * It keeps no state: each call works everything out again from the form it is given, so it can be
 * called after any change and in any order. The elements must already be in the document, as they
 * are looked up by id.
 */
import { t } from '../../../../i18nRenderer.ts';
import { element } from '../../../../widgets/element.ts';
import { FIELD_IDS, FIXES, type IntakeForm } from './intakeForm.ts';
import { statusId, type Tab } from './intakePages.ts';

/** Dims what has no effect as the form stands, without touching its values, and sums up each tab beside its name. */
export function showDependentFields(form: IntakeForm, lacksOutlines: boolean): void {
  const hasSavePath = isGiven(form.savePath);
  const discards = form.originalsMode === 'discard';

  enable('stgIntakeOriginalsRow_discard', hasSavePath);
  enable('stgIntakeRetentionBox', hasSavePath);
  // The two notices exclude each other. Without a save path one of them shows, depending on
  // whether discarding is chosen already; with a path both are hidden.
  show('stgIntakeDiscardNeedsPath', !hasSavePath && !discards);
  show('stgIntakeDiscardInactive', !hasSavePath && discards);
  show('stgIntakeRetentionBox', discards);
  show('stgIntakeRetentionDaysBox', form.discardRetention);

  enable('stgIntakeOrderPaperBox', form.inspect);
  enable('stgIntakePageSizeMixBox', form.inspect);
  enable('stgIntakeFixItems', form.inspect);
  show('stgIntakeInspectOffNotice', !form.inspect);
  enable('stgIntakeIccBox', form.type3Rgb);

  enable('stgIntakePrintNormalizeBox', isGiven(form.printCopyPath));
  enable('stgIntakeImposeBox', form.imposeSend);
  // It can still be switched off.
  enable(FIELD_IDS.outlineCopy, form.outlineCopy || !lacksOutlines);
  show('stgIntakeOutlineUnsupported', lacksOutlines);
  enable('stgIntakeOutlineBox', form.outlineCopy);
  enable('stgIntakeOutlinePathGroup', form.outlineSeparate);

  // FIXES holds field names in groups; they are flattened into one list of switches for the count.
  const fixes = Object.values(FIXES).flatMap((names) => names.map((name) => form[name]));
  // A print folder counts as switched on by being given, as it has no switch here. With that and
  // the cover sheet on, the export tab reads 2 of 4.
  const exits = [isGiven(form.printCopyPath), form.imposeSend, form.outlineCopy, form.doubira];
  // A missing save path is the one case with a warning: the sign goes beside the tab name and the
  // reason into its tooltip.
  showStatus('receive', hasSavePath ? '' : '⚠', hasSavePath ? '' : t('intakeSettings.pathRequired'));
  showStatus('inspect', t(form.inspect ? 'intakeSettings.tabStatusOn' : 'intakeSettings.tabStatusOff'));
  showStatus('fix', form.inspect ? countOf(fixes) : t('intakeSettings.tabStatusInspectOff'));
  showStatus('export', countOf(exits));
}

function isGiven(path: string): boolean {
  // A path of blanks alone counts as not given.
  return path.trim() !== '';
}

function enable(id: string, on: boolean): void {
  // Disabling a fieldset also disables the controls inside it, so one call is enough for a whole
  // box.
  element<HTMLInputElement | HTMLFieldSetElement>(id).disabled = !on;
}

function show(id: string, on: boolean): void {
  element(id).hidden = !on;
}

function showStatus(tab: Tab, text: string, warning = ''): void {
  const status = element(statusId(tab));
  status.textContent = text;
  status.title = warning;
  // Set on every call, so the caution colour goes away as soon as the warning is empty.
  status.classList.toggle('lv-caution', warning !== '');
}

function countOf(switches: readonly boolean[]): string {
  // Takes the total from the list itself, so a switch added to it is counted without a change
  // here.
  const on = switches.filter(Boolean).length;
  return t('intakeSettings.tabStatusCount', { on, total: switches.length });
}
