/*
 * Builds the markup for the parts of a job's summary: preset choice, detected size, failure, held
 * state, sheet counts, origin and output. The functions keep no state and attach no handlers.
 * Their buttons name an action in data-does, with a data-value where it needs one, and whoever
 * draws the column has to react to those names. Cards that depend on data the job may lack return
 * false instead of markup, while failureCard and heldCard don't look at the status, so choosing
 * them is up to the caller.
 */
import type { ImposeLayout, ImposeStats } from '../../../../../../shared/impose/imposeCommand.ts';
import type { ImposeJob } from '../../../../../../shared/impose/imposeJobs.ts';
import type { ImposePreset } from '../../../../../../shared/impose/preset.ts';
import { type TextKey, t, textOfCode } from '../../../../../i18nRenderer.ts';
import { html, type Markup } from '../../../../../widgets/markup.ts';
import { detectText } from '../../imposeText/detection.ts';
import { autoKindName, autoSizeName, sourceName } from '../../imposeText/jobs.ts';
import { foundBase } from './foundBase.ts';

/**
 * The states in which the output buttons can work. In any other, such as running, they stay
 * disabled even if the job still carries a result.
 */
const EXPORTABLE: readonly ImposeJob['status'][] = ['ready', 'review', 'done', 'held'];

export function presetChoice(job: ImposeJob, presets: readonly ImposePreset[]): Markup {
  const { presetId, presetName, status } = job;
  // Also true for an empty list. The name kept in the job then stands as a hidden, selected
  // option; without it the browser would show the first preset as chosen, though the job doesn't
  // use it.
  const isDeleted = presets.every(({ id }) => id !== presetId);
  return html`
    <div>
      <label class="cap" for="imposeJobPreset">${t('impose.side.preset')}</label>
      <select class="imp-sel" id="imposeJobPreset" ${status === 'running' && 'disabled'}>
        ${isDeleted && html`<option selected disabled hidden>${presetName}</option>`}
        ${presets.map(({ id, name }) => html`<option value="${id}" ${id === presetId && 'selected'}>${name}</option>`)}
      </select>
    </div>`;
}

/** How large the pages were found to be. */
export function detectionCard(job: ImposeJob, layout: ImposeLayout | null): Markup | false {
  // No card before the first result, nor after a run that could not open the file, as foundBase
  // gives nothing in both cases.
  if (!foundBase(job)) return false;
  const { head, detail } = detectText(job.result?.detect, layout?.pages);
  return html`
    <section class="imp-card">
      <span class="cap">${t('impose.side.detect')}</span>
      <p><b>${head}</b>${detail}</p>
      <button type="button" class="link" data-does="panel" data-value="trim">${t('impose.side.detectOther')}</button>
    </section>`;
}

/**
 * The error serves twice: as the end of the text key and, bare, as the second argument. A job
 * without an error passes an empty string there.
 */
export function failureCard({ error }: ImposeJob): Markup {
  return html`
    <section class="imp-stopcard">
      <h4>${t('impose.side.failed', { code: textOfCode(`intakeJobs.code.${error}`, error ?? '') })}</h4>
      ${rerunButton()}
    </section>`;
}

export function heldCard(): Markup {
  return html`<section class="imp-card"><p>${t('impose.side.held')}</p>${rerunButton()}</section>`;
}

/**
 * Stands below the functions that use it, which works because they call it only after the module
 * has been evaluated.
 */
const rerunButton = () => html`<button type="button" class="btn" data-does="rerun">${t('impose.side.retry')}</button>`;

/**
 * Takes partial stats: missing sheets count as 0, and a missing duplex reads as simplex.
 */
export function resultNumbers({ sheets, pages, blanks, duplex }: Partial<ImposeStats>): Markup {
  const tile = (name: TextKey, value: string | number | undefined) =>
    html`<div><dt>${t(name)}</dt><dd>${value}</dd></div>`;
  return html`<dl class="imp-stats">${[
    tile('impose.side.statSheets', t('impose.side.sheetsVal', { count: sheets ?? 0 })),
    tile('impose.side.statPages', pages),
    tile('impose.side.statBlanks', blanks),
    tile('impose.side.statPrint', t(duplex ? 'impose.side.duplex' : 'impose.side.simplex')),
  ]}</dl>`;
}

/** Where a job came from that nobody has added here, and what the auto link has done with it. */
export function autoCard({ auto, source, presetName }: ImposeJob, preset: ImposePreset | null): Markup | false {
  if (!auto) return false;
  const { kind, product, copy, select, exportedBy } = auto;
  // Entries that don't apply are falsy and are filtered out below. A copied job shows neither the
  // preset line nor the manual one, whatever its select says; with a product it gets the origin,
  // product and copy lines.
  const lines = [
    t('impose.auto.cardFrom', { kind: autoKindName(kind), source: sourceName(source) }),
    product && t('impose.auto.cardProduct', { product }),
    copy && t('impose.auto.cardCopy'),
    !copy &&
      select?.status === 'ok' &&
      t('impose.auto.cardPreset', { size: autoSizeName({ ...select }), name: preset?.name ?? presetName }),
    !copy && select?.status === 'manual' && t('impose.auto.cardManual'),
    exportedBy === 'auto' && t('impose.auto.cardExported'),
  ];
  return html`
    <section class="imp-card">
      <p><span class="imp-tag auto">${t('impose.auto.badge')}</span> ${t('impose.auto.cardTitle')}</p>
      ${lines.filter(Boolean).map((line) => html`<p>${line}</p>`)}
    </section>`;
}

/** The way out. It stays at the foot of the column, whatever stands above. */
export function outputBlock({ auto, status, result, exported }: ImposeJob, preset: ImposePreset | null): Markup {
  // Both are needed: an output to export and a state that allows it. A queued job with an output
  // from an earlier run gives false.
  const canExport = Boolean(result?.output) && EXPORTABLE.includes(status);
  // The operator is || and not ??, so that an empty folder also ends as the dash. A copied job
  // takes its folder from the result, so it shows the dash until a result names one.
  const folder = (auto?.copy ? result?.copyFolder : preset?.output.folder) || '—';
  const line = t(auto?.copy ? 'impose.auto.copyFolder' : 'impose.side.outputFolder', { folder });
  // Splits at both kinds of separator, so "C:\out\a.pdf" and "/out/a.pdf" both give "a.pdf".
  // Without an export the name is undefined and the sent line is left out.
  const name = exported?.path.split(/[\\/]/).at(-1);
  return html`
    <footer class="imp-outbox">
      <span class="cut" title="${folder}">${line}</span>
      <div>
        <button type="button" class="btn" data-does="export" data-value="save" ${!canExport && 'disabled'}>${t('impose.side.savePdf')}</button>
        <button type="button" class="btn primary" data-does="export" data-value="folder" ${!canExport && 'disabled'}>${t('impose.side.sendFolder')}</button>
      </div>
      ${
        name &&
        html`
        <span class="imp-sent">
          <span class="cut" title="${exported?.path}">${t('impose.side.sent', { name })}</span>
          <button type="button" class="link" data-does="showExported">${t('impose.side.openFolder')}</button>
        </span>`
      }
    </footer>`;
}
