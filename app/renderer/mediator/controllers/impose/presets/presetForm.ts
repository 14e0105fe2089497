/*
 * Builds the markup of the preset form, one section per subject, with the layout section depending
 * on the binding method. The small row helpers give each field an id made by `fieldId` from its
 * path in the preset; through that id `fillPresetFields` writes the value and `takePresetField`
 * reads it back. Elements that stand for no single value, such as `presetPaper` or `presetSwap`,
 * have ids without that prefix and are handled by the view. What depends on the preset here, such
 * as disabled fields and changing hints, is settled at drawing time, so the paths behind it belong
 * in `REDRAWING`.
 */
import {
  BLANK_POSITIONS,
  FLIP_AXES,
  type ImposePreset,
  METHODS,
  NUMBER_POSITIONS,
  PAPER_SIZES,
} from '../../../../../shared/impose/preset.ts';
import type { PresetError } from '../../../../../shared/impose/presetErrors.ts';
import { type KeyPart, type TextKey, t } from '../../../../i18nRenderer.ts';
import {
  type Choice,
  form,
  numberField,
  row,
  selectField,
  stack,
  textField,
  toggle,
} from '../../../../widgets/form.ts';
import { html, type Markup } from '../../../../widgets/markup.ts';
import { errorsText } from '../imposeText/errors.ts';
import { fieldId } from './presetFields.ts';

/** What of the preset decides which fields there are, or which can be used: its change draws the form anew. */
export const REDRAWING: readonly string[] = [
  'trim.auto',
  'numbers.enabled',
  'saddle.duplicate',
  'saddle.creep.enabled',
  'cutstack.auto',
];

/**
 * All that the form depends on besides the texts. Of the preset, it uses just what decides the
 * shape of the form, not the values to be filled in.
 */
export interface FormState {
  preset: ImposePreset;
  errors: readonly PresetError[];
  /**
   * The engine in use cannot do creep: the switch is then locked unless creep is already on, and a
   * hint says why.
   */
  creepUnsupported: boolean;
  /** There is no other preset. */
  isOnly: boolean;
}

/** The fields are empty: `fillPresetFields` writes into them. The creep line goes into `#presetCreep`. */
export function presetForm(state: FormState): Markup {
  const { preset, errors, isOnly } = state;
  // A preset gets its id by being saved. Deleting and duplicating work by id, so both are disabled
  // until then.
  const isNew = !preset.id;
  return html`
    <div class="imp-form">
      <section>${form(textRow('name', say('name')))}</section>
      ${section(say('method'), methodFields(preset))}
      ${section(say('paper'), paperFields())}
      ${section(say('layout'), layoutFields(state))}
      ${section(say('trim'), trimFields(preset))}
      ${numbersSection(preset)}
      ${section(say('marks'), outputFields())}
      <footer class="imp-presetfoot">
        ${errors.length > 0 && html`<p class="err-text" role="alert">${errorsText(errors)}</p>`}
        <button type="button" class="btn danger" id="presetDelete" ${(isNew || isOnly) && 'disabled'}>${say('delete')}</button>
        <button type="button" class="btn" id="presetDuplicate" ${isNew && 'disabled'}>${say('duplicate')}</button>
        <button type="button" class="btn primary" id="presetSave">${say('save')}</button>
      </footer>
    </div>`;
}

/**
 * The type limits the keys to those below 'impose.preset.', so a wrong name is noticed when the
 * types are checked.
 */
const say = (key: KeyPart<'impose.preset.'>) => t(`impose.preset.${key}`);
const hint = (text: string) => html`<p class="hint">${text}</p>`;

function section(title: string, content: Markup): Markup {
  return html`<section><header><h2>${title}</h2></header>${content}</section>`;
}

/** Rows for one value each, with a line below the field where something has to be said. */
const textRow = (path: string, label: string, note?: string) =>
  row(label, noted(textField(fieldId(path)), note), fieldId(path));

/**
 * The id goes to the field and to the row alike, so both have to come from the same path.
 */
const numberRow = (path: string, label: string, unit: string, note?: string) =>
  row(label, noted(numberField(fieldId(path), { unit }), note), fieldId(path));

const wholeRow = (path: string, label: string, note?: string) =>
  row(label, noted(wholeField(path), note), fieldId(path));

/**
 * The switch carries its own label, hence the empty one for the row.
 */
const switchRow = (path: string, label: string, note?: string) => row('', noted(toggle(fieldId(path), label), note));

function choiceRow(path: string, label: string, choices: readonly Choice[], note?: string): Markup {
  return row(label, noted(selectField(fieldId(path), choices), note), fieldId(path));
}

/**
 * For counts and page numbers: the step of 1 makes the browser's arrows move by whole numbers.
 */
const wholeField = (path: string) => numberField(fieldId(path), { step: '1' });

/**
 * Makes choices for a select from a list of allowed values. The type parameter keeps the exact
 * values, so `nameOf` can build text keys from them that are still checked.
 */
const named = <T extends string>(values: readonly T[], nameOf: (value: T) => string): Choice[] =>
  values.map((value) => ({ value, label: nameOf(value) }));

/**
 * Both sides of a size in one line. For 'sheet' the paths are 'sheet.w' and 'sheet.h', which the
 * view recognises by their beginning to update the paper.
 */
function sizeField(record: 'sheet' | 'trim', more?: Markup): Markup {
  const side = (name: string) => numberField(fieldId(`${record}.${name}`), { unit: 'mm' });
  return html`<div class="line">${side('w')}×${side('h')}${more}</div>`;
}

const noted = (field: Markup, note?: string) => (note ? stack(field, hint(note)) : field);

function methodFields({ method }: ImposePreset): Markup {
  // The view reads `data-method` on a click and draws the form anew, which moves the mark to the
  // new tile. `String` writes out the word false for `aria-pressed` on the others.
  const tile = (each: ImposePreset['method']) => html`
    <button type="button" class="imp-method ${each === method && 'on'}" aria-pressed="${String(each === method)}" data-method="${each}">
      <strong>${t(`impose.method.${each}`)}</strong>
      <small>${t(`impose.method.${each}Desc`)}</small>
    </button>`;
  /** Stitched books leave no choice here. */
  const switchUnlessSaddle = (path: 'duplex' | 'rotate1', always: boolean) =>
    method === 'saddle'
      ? row('', toggle(`presetAlways.${path}`, say(path), { checked: always, disabled: true }))
      : switchRow(path, say(path));
  // For saddle books, duplex is shown as on and the rotation as off, both locked. Their ids begin
  // with 'presetAlways.', not 'preset.', so filling and reading pass them by and the preset keeps
  // its own two values for the other methods.
  return html`
    <div class="imp-methods">${METHODS.map(tile)}</div>
    ${form(
      switchUnlessSaddle('duplex', true),
      switchUnlessSaddle('rotate1', false),
      choiceRow(
        'flipAxis',
        say('flipAxis'),
        named(FLIP_AXES, (axis) => say(`axis_${axis}`)),
        say('axisHint'),
      ),
    )}`;
}

function paperFields(): Markup {
  const sizes = PAPER_SIZES.map(({ key, w, h }) => ({ value: key, label: `${t(`impose.paper.${key}`)} ${w} × ${h}` }));
  const swap = say('swap');
  // The paper is no value of the preset but is worked out by the view from the sheet's size. The
  // entry with the empty value is what it selects when no known paper fits.
  return form(
    row(
      say('paperSize'),
      selectField('presetPaper', [...sizes, { value: '', label: t('impose.paper.custom') }]),
      'presetPaper',
    ),
    row(
      say('paperWH'),
      sizeField(
        'sheet',
        html`<button type="button" class="btn" id="presetSwap" title="${swap}" aria-label="${swap}">⇄</button>`,
      ),
      fieldId('sheet.w'),
    ),
    numberRow('sheetMargin', say('margin'), 'mm', say('marginHint')),
  );
}

function layoutFields({ preset, creepUnsupported }: FormState): Markup {
  // 'perfect' has nothing to set and gets a hint alone. A method added to the type needs its own
  // case here.
  switch (preset.method) {
    case 'perfect':
      return hint(say('cellsPerfect'));
    case 'saddle':
      return saddleFields(preset.saddle, creepUnsupported);
    case 'cutstack':
      return cutstackFields(preset.cutstack);
  }
}

function saddleFields({ duplicate, creep }: ImposePreset['saddle'], creepUnsupported: boolean): Markup {
  // With creep on and an engine that cannot do it, the switch still works. Turning it off draws
  // the form anew, as its path is in `REDRAWING`, and the switch is then locked.
  const creepSwitch = toggle(fieldId('saddle.creep.enabled'), t('impose.creep.title'), {
    disabled: creepUnsupported && !creep.enabled,
  });
  // The hint below the first switch depends on its state, which is why 'saddle.duplicate' draws
  // the form anew. The empty `presetCreep` exists for this method alone, so the view fills it only
  // then.
  return form(
    switchRow('saddle.duplicate', say('duplicate'), say(duplicate ? 'dupHint' : 'cellsSaddle')),
    choiceRow(
      'saddle.blankPosition',
      say('blankPos'),
      named(BLANK_POSITIONS, (place) => say(`blank_${place}`)),
    ),
    wholeRow('saddle.maxPages', say('saddleMax'), say('saddleMaxHint')),
    row(
      '',
      stack(
        creepSwitch,
        ...(creepUnsupported ? [hint(t('impose.creep.engineOld'))] : []),
        html`<div id="presetCreep"></div>`,
        hint(t('impose.creep.help')),
        hint(t('impose.creep.helpOther')),
      ),
    ),
  );
}

function cutstackFields({ auto }: ImposePreset['cutstack']): Markup {
  // A disabled fieldset disables both number fields in it at once. They go on showing the numbers
  // of columns and rows that the preset holds.
  const cells = html`
    <fieldset class="line" ${auto && 'disabled'}>${wholeField('cutstack.cols')}×${wholeField('cutstack.rows')}</fieldset>`;
  return form(
    switchRow('cutstack.auto', say('autoGrid')),
    row(say('cells'), noted(cells, say('colsRows')), fieldId('cutstack.cols')),
    numberRow('cutstack.gap', say('gap'), 'mm', say('gapHint')),
  );
}

/**
 * The size can be edited either way, but its meaning changes: with automatic trim it is the
 * fallback, otherwise the trim itself. Label and hint follow the switch.
 */
function trimFields({ trim }: ImposePreset): Markup {
  return form(
    switchRow('trim.auto', say('trimAuto'), say(trim.auto ? 'trimAutoHint' : 'trimFixedHint')),
    row(say(trim.auto ? 'fallback' : 'trimSize'), sizeField('trim'), fieldId('trim.w')),
    numberRow('trim.bleed', say('bleed'), 'mm'),
  );
}

function numbersSection({ numbers }: ImposePreset): Markup {
  const positions = named(NUMBER_POSITIONS, (position) => t(`impose.pos.${position}`));
  // The select is wrapped in a fieldset so that it can be disabled from here while the numbers are
  // off.
  const position = html`
    <fieldset ${!numbers.enabled && 'disabled'}>${selectField(fieldId('numbers.position'), positions)}</fieldset>`;
  // Takes a complete text key, since these labels come from 'impose.panel.' and `say` cannot reach
  // them.
  const margin = (path: string, label: TextKey) =>
    html`<label class="line">${t(label)} ${numberField(fieldId(path), { unit: 'mm' })}</label>`;
  const start = html`
    <div class="choices">
      ${wholeField('numbers.startPage')}
      <label class="line">${t('impose.panel.startNum')} ${wholeField('numbers.start')}</label>
    </div>`;
  // The label of the switch tells its state, on or off, so it would be out of date if
  // 'numbers.enabled' did not draw the form anew.
  return html`
    <section class="${!numbers.enabled && 'off'}">
      <header>
        <h2>${say('numbers')}</h2>
        ${toggle(fieldId('numbers.enabled'), t(numbers.enabled ? 'impose.side.on' : 'impose.side.off'))}
      </header>
      ${form(
        textRow('numbers.format', say('numFormat'), say('numFormatHint')),
        row(say('numPosition'), noted(position, say('outsideHint')), fieldId('numbers.position')),
        row(
          say('numMargin'),
          html`<div class="choices">${margin('numbers.marginX', 'impose.panel.offX')}${margin('numbers.marginY', 'impose.panel.offY')}</div>`,
        ),
        numberRow('numbers.size', say('numSize'), 'pt'),
        row(t('impose.panel.startPage'), noted(start, t('impose.panel.startHint')), fieldId('numbers.startPage')),
        row(
          say('numExclude'),
          textField(fieldId('numbers.exclude'), { placeholder: say('numExcludeHint') }),
          fieldId('numbers.exclude'),
        ),
        switchRow('numbers.excludeFromCount', say('numExcludeCount')),
      )}
    </section>`;
}

/**
 * Needs nothing from the preset, as no field here depends on another; the values come with
 * `fillPresetFields`.
 */
function outputFields(): Markup {
  // `presetBrowse` does nothing by itself: after each drawing the view connects it with the field
  // for 'output.folder'.
  return form(
    row(
      '',
      stack(
        toggle(fieldId('marks.crop'), say('markCrop')),
        toggle(fieldId('marks.bleed'), say('markBleed')),
        toggle(fieldId('marks.fileName'), say('markFileName')),
      ),
    ),
    textRow('output.namePattern', say('namePattern'), say('namePatternHint')),
    row(
      say('folder'),
      html`
        <div class="line">
          ${textField(fieldId('output.folder'))}
          <button type="button" class="btn" id="presetBrowse">${say('browse')}</button>
        </div>`,
      fieldId('output.folder'),
    ),
  );
}
