/*
 * Draws the empty frame of a screen with a part list beside a preview, and adds the few styles
 * which that layout needs. `partListPage` only returns markup, with the list in its loading state
 * and a count of zero waiting parts; the parts themselves are filled in later through the element
 * ids.
 */
import { type TextKey, t } from '../../../i18nRenderer.ts';
import { emptyStage } from '../../../widgets/emptyStage.ts';
import { build, html, Markup } from '../../../widgets/markup.ts';
import { spinnerStrip } from '../../../widgets/Spinner.ts';
import { workspaceTabs } from '../../../widgets/workspaceTabs.ts';
import { headerCount } from '../common/headerCount.ts';
import { listIsLoading } from '../common/partListMarkup.ts';

/**
 * The list column takes 44% of the width within its limits: 440px of 1000px, but 392px of 800px
 * and 560px of 1400px. `contain: size` keeps a row's height independent of its content, so the
 * height must be set by a style, and `content-visibility` lets the browser skip rows that are out
 * of view.
 */
const STYLES = new Markup(`
  <style id="nest-layout-styles">
    .stage > .logo { width: 160px; height: 160px; opacity: 0.06; }
    .list:has(> .empty) { display: grid; place-items: center; }
    .dropping > .empty { visibility: hidden; }
    .split:has(#nestThumbsList, #sheetThumbsList) { grid-template-columns: clamp(392px, 44%, 560px) minmax(0, 1fr); }
    .thumb-item { contain: size; content-visibility: auto; overflow-clip-margin: 2px; }
    .thumb-name .size { flex: none; }
    .size + .tag { display: block; flex: 0 1 auto; overflow: hidden; line-height: 18px; text-overflow: ellipsis; }
    .filter { flex-wrap: wrap; }
    .filter label { white-space: nowrap; }
    .list-head .ring { display: inline-block; margin-right: 6px; vertical-align: -2px; }
    .stage-head .caption { color: var(--accent-text); font: var(--t-small); }
  </style>`);

/** What a screen with a part list and a preview needs beyond the common components. */
export function addNestLayoutStyles(): void {
  // The id on the style element marks it as added, so repeated calls leave a single copy in the
  // page.
  if (!document.getElementById('nest-layout-styles')) document.head.append(build(STYLES));
}

/** The waiting parts on the left; on the right what the tabs show of them. Its texts follow a change of language. */
export function partListPage(): Markup {
  // The names given to `workspaceTabs` must equal the `data-tab` values of the panes below. The
  // preview pane starts as the active one.
  return html`
    <div class="split" id="nestSubtabContent">
      <section>
        <div class="list-head" id="nestThumbsHeader">
          <label class="check"><input type="checkbox" id="keyringSelectAll">${text('thumb.selectAll')}</label>
          <span class="count" id="nestThumbsCount">${headerCount({ waiting: 0 })}</span>
          <span class="acts">
            <button type="button" class="btn sm" id="keyringImportFiles" data-i18n="thumb.import">${t('thumb.import')}</button>
            <button type="button" class="btn sm" id="keyringDeleteSelected" data-i18n="thumb.delete">${t('thumb.delete')}</button>
          </span>
        </div>
        <div class="list" id="nestThumbsList">${listIsLoading()}</div>
        ${spinnerStrip('nestDropProgress')}
      </section>
      <section id="nestWorkspace">
        ${workspaceTabs(['pdfPreview', 'thumb.pdfPreview'], ['nestingInfo', 'thumb.nestingInfo'])}
        <div class="workspace-tab-content active" data-tab="pdfPreview" id="tabPdfPreview">${emptyStage}</div>
        <div class="workspace-tab-content" data-tab="nestingInfo" id="tabNestingInfo"></div>
      </section>
    </div>`;
}

/**
 * The key goes on a span of its own because the label around it also holds the checkbox, which a
 * replaced label text would remove.
 */
function text(key: TextKey): Markup {
  return html`<span data-i18n="${key}">${t(key)}</span>`;
}
