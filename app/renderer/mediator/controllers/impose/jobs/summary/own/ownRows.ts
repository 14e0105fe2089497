/*
 * Lists what one job may set differently from its preset: trim, rotation and page numbers, with
 * creep for saddle books and the turned sheet while that override is on. The row functions compare
 * the preset with `job.overrides` and return plain `Row` data, which `rowMarkup` turns into HTML.
 * Nothing is changed here: a row names its action in `data-does` and `data-value`, and whoever
 * handles the clicks acts on them.
 */
import { type Creep, effectiveCreep } from '../../../../../../../shared/impose/creep.ts';
import { effectiveNumbers, effectiveTrim } from '../../../../../../../shared/impose/enginePreset.ts';
import type { ImposeJob } from '../../../../../../../shared/impose/imposeJobs.ts';
import type { ImposePreset, PageNumbers } from '../../../../../../../shared/impose/preset.ts';
import { t } from '../../../../../../i18nRenderer.ts';
import { toggle } from '../../../../../../widgets/form.ts';
import { html, type Markup } from '../../../../../../widgets/markup.ts';
import { creepSummary } from '../../../imposeText/creep.ts';
import { mm } from '../../../imposeText/numbers.ts';
import { sizeName } from '../../../imposeText/sizes.ts';
import { foundBase } from '../foundBase.ts';
import type { JobFacts } from './OwnForm.ts';

interface Row {
  label: string;
  value: string;
  /** It is not the preset's. */
  isOwn?: boolean;
  /** What a click does; without it, the row can't be chosen. */
  does?: string;
  /**
   * Goes out as `data-value` beside `does`; for the action 'panel' it names the panel, such as
   * 'trim' or 'creep'.
   */
  doesWith?: string;
  /**
   * Stands beside the row's button, not in it, since HTML allows no control inside a button.
   */
  switch?: Markup;
}

/** What can be set for one file apart from its preset. */
export function ownRows(facts: JobFacts): Markup {
  const { job, preset } = facts;
  const { overrides } = job;
  const rows: Row[] = [
    ...(overrides.sheetRotated ? [sheetRow(preset)] : []),
    {
      label: t('impose.side.ovTrim'),
      value: trimText(job, preset),
      isOwn: Boolean(overrides.trim),
      does: 'panel',
      doesWith: 'trim',
    },
    rotationRow(facts),
    numbersRow(facts),
    ...(preset.method === 'saddle' ? [creepRow(facts)] : []),
  ];
  return html`
    <section>
      <span class="cap">${t('impose.side.overrides')}</span>
      <div class="imp-rows">${rows.map(rowMarkup)}</div>
    </section>`;
}

function rowMarkup({ label, value, isOwn, does, doesWith, switch: onOff }: Row): Markup {
  const text = isOwn ? `${value} · ${t('impose.side.thisFile')}` : value;
  return html`
    <div class="imp-row ${!does && 'dis'}" role="group" aria-label="${label}">
      <button type="button" data-does="${does}" data-value="${doesWith}" ${!does && 'disabled'}>
        <span>${label}</span><span>${does ? `${text} ›` : text}</span>
      </button>
      ${onOff}
    </div>`;
}

/**
 * Width and height change places: a preset sheet of 320 × 450 reads 450 × 320. The row is asked
 * for only while the override is on, so it is marked as the file's own without a check.
 */
function sheetRow({ sheet }: ImposePreset): Row {
  const value = t('impose.side.sheetRotatedVal', { w: mm(sheet.h), h: mm(sheet.w) });
  return { label: t('impose.side.ovSheet'), value, isOwn: true, does: 'rotateSheet' };
}

function rotationRow({ job, preset }: JobFacts): Row {
  const label = t('impose.side.ovRotate');
  // With no `does`, the row is drawn disabled, and an override of the rotation that the job may
  // still hold is not shown.
  if (preset.method === 'saddle') return { label, value: t('impose.side.notApplicable') };
  // An own `false` counts as an answer: with the preset on and the file off, the row says off and
  // is still marked as the file's own. Testing for truth instead would lose that case.
  const own = job.overrides.rotate1;
  const isOn = own ?? preset.rotate1;
  return {
    label,
    value: t(isOn ? 'impose.side.on' : 'impose.side.off'),
    isOwn: own !== undefined,
    does: 'rotate1',
  };
}

function numbersRow({ job, preset }: JobFacts): Row {
  const numbers = effectiveNumbers(preset.numbers, job.overrides.numbers);
  const label = t('impose.side.ovNumbers');
  return {
    label,
    value: numbersSummary(numbers),
    isOwn: Boolean(job.overrides.numbers),
    does: 'panel',
    doesWith: 'numbers',
    switch: toggle('imposeNumbersSwitch', '', { checked: numbers.enabled }),
  };
}

function creepRow({ job, preset, saddleSheets, creepUnsupported }: JobFacts): Row {
  const creep: Creep = effectiveCreep(preset.saddle.creep, job.overrides.creep);
  const label = t('impose.creep.title');
  // The switch shows the creep in effect, not the preset's, and is locked just where the engine
  // lacks creep and creep is off.
  const onOff = (disabled: boolean) => toggle('imposeCreepSwitch', '', { checked: creep.enabled, disabled });
  // What is on already can still be seen and switched off.
  if (creepUnsupported && !creep.enabled) return { label, value: t('impose.creep.engineOld'), switch: onOff(true) };
  return {
    label,
    value: creepSummary(creep, saddleSheets),
    isOwn: Boolean(job.overrides.creep),
    does: 'panel',
    doesWith: 'creep',
    switch: onOff(false),
  };
}

function trimText(job: ImposeJob, preset: ImposePreset): string {
  // A fixed trim is given in full with its bleed. An automatic one is described by the base found
  // for the job, or by a short text while there is none.
  const { w, h, bleed, auto } = effectiveTrim(preset, job.overrides);
  if (!auto) return t('impose.side.trimValue', { w: mm(w), h: mm(h), b: mm(bleed) });
  const base = foundBase(job);
  if (!base) return t('impose.side.trimAutoShort');
  const extent = `${mm(base.w)} × ${mm(base.h)}`;
  // Outside of a size that was not recognised there is no bleed.
  const size = base.source === 'fallback' ? extent : `${sizeName(base.size) || extent} + ${mm(base.bleed)}mm`;
  return t('impose.side.trimAuto', { size });
}

function numbersSummary({ enabled, position, format, startPage, exclude }: PageNumbers): string {
  if (!enabled) return t('impose.side.off');
  // A start at page 1 and an empty exclusion go without saying; a start at page 3 adds a part of
  // its own.
  return [
    t('impose.side.on'),
    t(`impose.pos.${position}`),
    format,
    ...(startPage > 1 ? [t('impose.side.fromPageVal', { page: startPage })] : []),
    ...(exclude ? [t('impose.side.excludeVal', { pages: exclude })] : []),
  ].join(' · ');
}
