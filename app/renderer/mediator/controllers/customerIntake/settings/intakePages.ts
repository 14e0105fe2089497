/*
 * Builds the markup of the four tabs of the intake settings. It sets no values and adds no
 * listeners: whoever shows the window finds the elements by their ids, fills them and switches
 * them on and off. intakePages puts the pages together from small helpers that end in the shared
 * form widgets. Most helpers take a field's name and derive from it both the id, by FIELD_IDS, and
 * the keys of the texts, so a field and its texts have to be named alike.
 */
import { type KeyPart, t } from '../../../../i18nRenderer.ts';
import type { DialogTab } from '../../../../widgets/Dialog.ts';
import {
  checkBox,
  divider,
  form,
  help,
  numberField,
  pathField,
  radio,
  row,
  selectField,
  stack,
} from '../../../../widgets/form.ts';
import { html, type Markup } from '../../../../widgets/markup.ts';
import type { OutputProfileWidget } from '../../common/OutputProfileWidget.ts';
import { FIELD_IDS, FIXES, type IntakeForm } from './intakeForm.ts';

/** In the order in which a file is worked on. */
export const TABS = ['receive', 'inspect', 'fix', 'export'] as const;
export type Tab = (typeof TABS)[number];

/**
 * Each value is that of a radio button and also ends a text key, as in orderPaperLevel_caution, so
 * a new one needs a text for both levels.
 */
const LEVELS = ['info', 'caution', 'off'] as const;
/**
 * These end text keys too: 'saddle' is labelled by imposeKind_saddle.
 */
const KINDS = ['none', 'perfect', 'saddle', 'spring', 'single'] as const;

type Text = KeyPart<'intakeSettings.'>;
/** What is explained in a line, and at length when that is unfolded. */
type Explained = KeyPart<'intakeSettings.', 'Summary'> & KeyPart<'intakeSettings.', 'Hint'>;

/**
 * Builds all pages at once, whichever tab is open, so the fields of every tab can be filled and
 * read together. The order comes from TABS, not from the object of pages. The small element in
 * each label starts empty and is there for a status, to be found by statusId.
 */
export function intakePages(profile: OutputProfileWidget): DialogTab[] {
  const pages = { receive: receivePage(), inspect: inspectPage(), fix: fixPage(profile), export: exportPage() };
  return TABS.map((id) => ({
    id,
    label: html`${t(`intakeSettings.tab_${id}`)}<small id="${statusId(id)}"></small>`,
    body: pages[id],
  }));
}

/** The tabs' names as the way that a file takes; each leads to its tab. */
export function wayOfFiles(): Markup {
  // The arrow stands between steps only: for the first one the condition gives false, which html
  // has to leave out.
  const steps = TABS.map(
    (id, index) =>
      html`${index > 0 && '→'}<button type="button" class="link" data-tab="${id}">${t(`intakeSettings.tab_${id}`)}</button>`,
  );
  return html`<div class="way">${steps}</div>`;
}

/**
 * Label and status writer must agree on this id; statusId('fix') gives stgIntakeStatus_fix.
 */
export function statusId(tab: Tab): string {
  return `stgIntakeStatus_${tab}`;
}

function receivePage(): Markup {
  // The button's id is written out here, unlike the field's, because FIELD_IDS covers only what
  // belongs to the record.
  const browse = { id: 'stgBrowseIntakeSavePath', label: t('intakeSettings.browsePath') };
  const savePath = pathField(FIELD_IDS.savePath, browse, t('intakeSettings.savePlaceholder'));
  return form(
    row(
      t('intakeSettings.savePath'),
      stack(savePath, html`<p class="hint">${t('intakeSettings.savePathSummary')}</p>`),
      FIELD_IDS.savePath,
    ),
    divider,
    row(
      t('intakeSettings.nameBasis'),
      stack(
        choices(
          radio(FIELD_IDS.nameBasis, 'buyer', t('intakeSettings.nameBasisBuyer')),
          radio(FIELD_IDS.nameBasis, 'recipient', t('intakeSettings.nameBasisRecipient')),
        ),
        helpOn('nameBasis'),
      ),
    ),
    row(
      t('intakeSettings.nameOrder'),
      stack(
        choices(
          radio(FIELD_IDS.nameOrder, 'prefix', t('intakeSettings.nameOrderPrefix')),
          radio(FIELD_IDS.nameOrder, 'suffix', t('intakeSettings.nameOrderSuffix')),
        ),
        helpOn('nameOrder'),
      ),
    ),
    divider,
    row('', option('unzip')),
    divider,
    row(
      t('intakeSettings.originalsMode'),
      groups(
        ...(['keep', 'separate', 'discard'] as const).map((mode) =>
          box(
            `stgIntakeOriginalsRow_${mode}`,
            choice('originalsMode', mode, `originals_${mode}`),
            html`<p class="hint">${t(`intakeSettings.originals_${mode}Text`)}</p>`,
          ),
        ),
        warning('stgIntakeDiscardNeedsPath', t('intakeSettings.discardNeedsSavePath')),
        warning('stgIntakeDiscardInactive', t('intakeSettings.discardInactiveNoPath')),
        retention(),
        explanation('originalsModeSummary', 'originalsProblemHint'),
      ),
    ),
  );
}

function retention(): Markup {
  // The bounds repeat those of isValidRetentionDays and have to change with them. They don't stop
  // anyone from typing 45, so the typed text still needs that check.
  const days = numberField(FIELD_IDS.discardRetentionDays, {
    unit: t('intakeSettings.discardRetentionDaysUnit'),
    min: '1',
    max: '30',
    step: '1',
  });
  // The box and the span around the days have ids of their own, so that the days can be switched
  // apart from the checkbox before them.
  return dependent(
    'stgIntakeRetentionBox',
    html`<div class="line">
      ${checkBox(FIELD_IDS.discardRetention, t('intakeSettings.discardRetention'))}
      <span id="stgIntakeRetentionDaysBox">${days}</span>
    </div>`,
    helpOn('discardRetention'),
  );
}

function inspectPage(): Markup {
  // The field's name leads to everything in the row: for 'orderPaperLevel' the label, the three
  // choices such as orderPaperLevel_info, and the help from orderPaperLevelSummary and
  // orderPaperLevelHint.
  const level = (field: 'orderPaperLevel' | 'pageSizeMixLevel', boxId: string) =>
    row(
      t(`intakeSettings.${field}`),
      box(boxId, choices(...LEVELS.map((value) => choice(field, value, `${field}_${value}`))), helpOn(field)),
    );
  return form(
    row('', option('inspect')),
    divider,
    level('orderPaperLevel', 'stgIntakeOrderPaperBox'),
    level('pageSizeMixLevel', 'stgIntakePageSizeMixBox'),
  );
}

function fixPage(profile: OutputProfileWidget): Markup {
  // The notice stands outside the fieldset, so it isn't affected when the fixes are disabled.
  // Disabling stgIntakeFixItems also disables the output profile, as its fieldset lies within;
  // stgIntakeIccBox can be disabled alone.
  return html`
    <p class="warn-text" id="stgIntakeInspectOffNotice" hidden>⚠ ${t('intakeSettings.inspectOffNotice')}</p>
    <fieldset class="form" id="stgIntakeFixItems">
      ${row(t('intakeSettings.groupStructure'), options(FIXES.structure))}
      ${divider}
      ${row(t('intakeSettings.groupFontColor'), options(FIXES.fontColor))}
      <fieldset class="form wide" id="stgIntakeIccBox">${profile.html()}</fieldset>
    </fieldset>`;
}

function exportPage(): Markup {
  // Takes the id because each of the three folders needs a button of its own to listen to.
  const browse = (id: string) =>
    html`<button type="button" class="btn" id="${id}">${t('intakeSettings.browsePath')}</button>`;
  const clear = html`<button type="button" class="btn" id="stgClearIntakePrintCopyPath">${t('intakeSettings.clearPath')}</button>`;
  const kinds = KINDS.map((value) => ({ value, label: t(`intakeSettings.imposeKind_${value}`) }));
  // The switches for imposing and outlining stand before their dependent boxes, not inside them:
  // otherwise disabling a box would lock the switch that brings it back.
  return form(
    row(
      t('intakeSettings.printCopyPath'),
      groups(
        stack(
          typedPath('printCopyPath', 'printCopyPlaceholder', browse('stgBrowseIntakePrintCopyPath'), clear),
          helpOn('printCopy'),
        ),
        box('stgIntakePrintNormalizeBox', option('printNormalize')),
      ),
      FIELD_IDS.printCopyPath,
    ),
    divider,
    row(
      '',
      stack(
        stack(checkBox(FIELD_IDS.imposeSend, t('intakeSettings.imposeSend')), helpOn('impose')),
        dependent(
          'stgIntakeImposeBox',
          typedPath('imposePath', 'imposePathPlaceholder', browse('stgBrowseIntakeImposePath')),
          html`<label for="${FIELD_IDS.imposeDefaultKind}">${t('intakeSettings.imposeDefaultKind')}</label>`,
          selectField(FIELD_IDS.imposeDefaultKind, kinds),
        ),
      ),
    ),
    divider,
    row(
      '',
      stack(
        stack(checkBox(FIELD_IDS.outlineCopy, t('intakeSettings.outlineCopy')), helpOn('outline')),
        warning('stgIntakeOutlineUnsupported', t('intakeSettings.outlineUnsupported')),
        dependent(
          'stgIntakeOutlineBox',
          checkBox(FIELD_IDS.outlineSeparate, t('intakeSettings.outlineSeparate')),
          box(
            'stgIntakeOutlinePathGroup',
            typedPath('outlinePath', 'outlinePathPlaceholder', browse('stgBrowseIntakeOutlinePath')),
          ),
        ),
      ),
    ),
    divider,
    row('', option('doubira')),
  );
}

/** A switch with its help. */
function option(field: keyof IntakeForm & Text & Explained): Markup {
  // Three texts are needed for each field: 'unzip' uses intakeSettings.unzip as its label, and
  // unzipSummary and unzipHint as its help.
  return stack(checkBox(FIELD_IDS[field], t(`intakeSettings.${field}`)), helpOn(field));
}

/**
 * Draws a group of FIXES in the order of its list, so a switch added there appears here once its
 * texts exist.
 */
function options(fields: readonly (keyof IntakeForm & Text & Explained)[]): Markup {
  return groups(...fields.map((field) => option(field)));
}

/** Fields below one label, each with what belongs to it. */
function groups(...content: Markup[]): Markup {
  return html`<div class="stack groups">${content}</div>`;
}

function helpOn(name: Explained): Markup {
  // Covers the usual case, in which both keys share a stem: 'impose' gives imposeSummary and
  // imposeHint.
  return explanation(`${name}Summary`, `${name}Hint`);
}

/**
 * Takes both keys in full for texts without a common stem, as originalsModeSummary with
 * originalsProblemHint.
 */
function explanation(summary: Text, hint: Text): Markup {
  return help(t(`intakeSettings.${summary}`), {
    label: t('intakeSettings.details'),
    text: t(`intakeSettings.${hint}`),
  });
}

function choice(field: keyof IntakeForm, value: string, label: Text): Markup {
  // The radios of a field share its id as their group, so each needs an element id with its value
  // added, such as one ending in _keep for originalsMode.
  return radio(FIELD_IDS[field], value, t(`intakeSettings.${label}`), { id: `${FIELD_IDS[field]}_${value}` });
}

/** A folder that can be typed too: shares are often pasted. */
function typedPath(field: keyof IntakeForm, placeholder: Text, ...buttons: Markup[]): Markup {
  // Used as the tooltip too, since a placeholder disappears as soon as something is typed.
  const what = t(`intakeSettings.${placeholder}`);
  return line(
    html`<input class="field" type="text" spellcheck="false" id="${FIELD_IDS[field]}" placeholder="${what}" title="${what}">`,
    ...buttons,
  );
}

function line(...fields: Markup[]): Markup {
  return html`<div class="line">${fields}</div>`;
}

/** A few short ones beside each other. */
function choices(...radios: Markup[]): Markup {
  return html`<div class="choices">${radios}</div>`;
}

/** What can be switched off at once. */
function box(id: string, ...content: Markup[]): Markup {
  // A disabled fieldset disables the controls inside it without touching their own disabled flags,
  // so each is as before when the box is enabled again.
  return html`<fieldset class="stack" id="${id}">${content}</fieldset>`;
}

/** The same, for what belongs to the choice above it. */
function dependent(id: string, ...content: Markup[]): Markup {
  return html`<fieldset class="stack dependent" id="${id}">${content}</fieldset>`;
}

function warning(id: string, text: string): Markup {
  // Hidden from the start; it appears only when someone finds it by its id and clears the
  // attribute.
  return html`<p class="warn-text" id="${id}" hidden>⚠ ${text}</p>`;
}
