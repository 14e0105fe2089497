import type { SheetJobRow } from '../../../../shared/jobs.ts';
import { type TextKey, t } from '../../../i18nRenderer.ts';
import { html, type Markup } from '../../../widgets/markup.ts';
import { spinnerStrip } from '../../../widgets/Spinner.ts';
import { workspaceTabs } from '../../../widgets/workspaceTabs.ts';
import { fontsTag } from '../common/fontsTag.ts';
import { headerCount } from '../common/headerCount.ts';
import { deleteButton, listIsLoading, reasonLine } from '../common/partListMarkup.ts';

/** The waiting sheet PDFs on the left, what was packed of them on the right. */
export function sheetListPage(): Markup {
  const button = (id: string, key: TextKey) =>
    html`<button type="button" class="btn sm" id="${id}" data-i18n="${key}">${t(key)}</button>`;
  return html`
    <section>
      <div class="list-head">
        <label class="check"><input type="checkbox" id="sheetSelectAll"><span data-i18n="thumb.selectAll">${t('thumb.selectAll')}</span></label>
        <span class="count" id="sheetThumbsCount">${headerCount({ waiting: 0 })}</span>
        <span class="acts">${button('sheetImportFiles', 'thumb.import')}${button('sheetDeleteSelected', 'thumb.delete')}</span>
      </div>
      <div class="list" id="sheetThumbsList">${listIsLoading()}</div>
      ${spinnerStrip('sheetDropProgress')}
    </section>
    <section id="sheetWorkspace">
      ${workspaceTabs(['sheetPreview', 'thumb.nestingView'], ['nestingInfo', 'thumb.nestingInfo'])}
      <div class="workspace-tab-content active" data-tab="sheetPreview" id="sheetTabPdfPreview">${nothingPacked()}</div>
      <div class="workspace-tab-content" data-tab="nestingInfo" id="sheetTabNestingInfo"></div>
    </section>`;
}

export function nothingPacked(): Markup {
  return html`
    <div class="stage">
      <div class="empty"><i class="ic ic-sheetnest l"></i><span data-i18n="nestTab.sheet">${t('nestTab.sheet')}</span></div>
    </div>`;
}

/** One line of the list; its picture is loaded afterwards. */
export function sheetRow(job: SheetJobRow): Markup {
  const { job_id, file_name, quantity, fail_reason } = job;
  const hasFailed = fail_reason !== undefined;
  return html`
    <div class="thumb-item ${hasFailed && 'failed'}" data-uuid="${job_id}" draggable="true" tabindex="-1" role="group" aria-label="${file_name}">
      <input type="checkbox" tabindex="-1" aria-label="${file_name}">
      <div class="thumb-pic"><img alt="${file_name}" draggable="false" hidden></div>
      <div class="thumb-name">
        ${hasFailed && reasonLine(job)}
        <span class="cut" title="${file_name}">${shortened(file_name)}</span>
        ${!hasFailed && html`<span class="tags">${sizeLine(job)}${fontsTag(job.fonts_missing)}</span>`}
      </div>
      <div class="thumb-qty">
        <input class="thumb-quantity-input" type="number" tabindex="-1" min="1" value="${quantity || 1}" aria-label="${t('thumb.qtyLabel')}" ${hasFailed && 'disabled'}>
      </div>
      ${deleteButton()}
    </div>`;
}

export function sizeLine(job: SheetJobRow): Markup {
  if (!isSized(job)) return html`<span class="hint" data-i18n="thumb.extracting">${t('thumb.extracting')}</span>`;
  return html`<span class="size">${Math.round(job.width_mm)}×${Math.round(job.height_mm)}mm</span>`;
}

/** The size of its page is known: only then it can be packed. */
export function isSized({ width_mm, height_mm, fail_reason }: SheetJobRow): boolean {
  return fail_reason === undefined && width_mm > 0 && height_mm > 0;
}

function shortened(name: string): string {
  return name.length > 40 ? `${name.slice(0, 37)}...` : name;
}
