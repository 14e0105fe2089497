/*
 * Turns one queued part and what the window remembers of it into a row of the list. The part gives
 * the name, picture and tags; the entry gives the quantity and whether it failed or is locked.
 * `stateOf` folds both into one class name, which also decides whether the converting sign is
 * drawn.
 */
import { localFileAddress } from '../../../../shared/address.ts';
import type { QueuedPartRow } from '../../../../shared/jobs.ts';
import { t } from '../../../i18nRenderer.ts';
import { joinPath } from '../../../paths.ts';
import { html, type Markup } from '../../../widgets/markup.ts';
import { fontsTag } from '../common/fontsTag.ts';
import type { PartQueueEntry } from '../common/PartList.ts';
import { deleteButton, reasonLine } from '../common/partListMarkup.ts';

/** One line of the part list. */
export function partRow(part: QueuedPartRow, entry: PartQueueEntry): Markup {
  const { job_id, file_name, folder_path } = part;
  const state = stateOf(part, entry);
  // The picture is found by convention, as `derived/thumbs/<job_id>.png` inside the part's own
  // folder.
  const thumbnail = localFileAddress(joinPath(folder_path, 'derived', 'thumbs', `${job_id}.png`));
  // A failed part has nothing to nest, and a locked one counts the copies still to be made, so
  // neither quantity can be edited.
  const isFixed = entry.failed || entry.locked;
  // Optional pieces are written as a condition followed by `&&`, which relies on `html` writing
  // nothing for false. The picture is left out only when `thumb_exists` is exactly false; an
  // undefined value still gets one.
  return html`
    <div class="thumb-item ${state}" data-uuid="${job_id}" draggable="true" tabindex="-1" role="group" aria-label="${file_name}">
      <input type="checkbox" tabindex="-1" aria-label="${file_name}">
      <div class="thumb-pic">${part.thumb_exists !== false && html`<img src="${thumbnail}" alt="" loading="lazy" draggable="false">`}</div>
      <div class="thumb-name">
        ${entry.failed && reasonLine(part)}
        <span class="cut" title="${file_name}">${file_name}</span>
        ${tags(part)}
      </div>
      <div class="thumb-qty">
        <label>${t(entry.locked ? 'thumb.remaining' : 'thumb.qtyLabel')}</label>
        <input class="thumb-quantity-input" type="number" tabindex="-1" min="1" value="${entry.quantity}" aria-label="${t('thumb.qtyLabel')}" ${isFixed && 'disabled'}>
      </div>
      ${deleteButton()}
      ${state === 'processing' && html`<span class="busy"><i class="ring"></i>${t('thumb.converting')}</span>`}
    </div>`;
}

/**
 * The order of the checks matters: a failed part is also not ready and would otherwise look as if
 * it were still converting. A part without a `ready` value counts as ready.
 */
function stateOf({ ready }: QueuedPartRow, { failed, locked }: PartQueueEntry): string {
  if (failed) return 'failed';
  if (ready === false) return 'processing';
  return locked ? 'remaining' : '';
}

function tags({ origin, order, verify_status, fonts_missing }: QueuedPartRow): Markup | null {
  // Shown only as the tooltip of the web tag. A missing half is left empty, so the dot stands in
  // any case.
  const orderFacts = `${order?.product_type ?? ''} · ${order?.order_code ?? ''}`;
  const shown = [
    origin === 'web' && html`<span class="tag blue" title="${orderFacts}">${t('thumb.originWeb')}</span>`,
    verify_status === 'auto_cutline' &&
      html`<span class="tag warn" title="${t('thumb.autoCutlineTitle')}">${t('thumb.autoCutline')}</span>`,
    fontsTag(fonts_missing),
  ].filter((tag) => tag !== false);
  // Null rather than an empty span. The false entries had to be filtered out first, or the length
  // would never be 0.
  return shown.length > 0 ? html`<span class="tags">${shown}</span>` : null;
}
