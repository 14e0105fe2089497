import { localFileAddress } from '../../../../shared/address.ts';
import type { QueuedPartRow } from '../../../../shared/jobs.ts';
import { t } from '../../../i18nRenderer.ts';
import { joinPath } from '../../../paths.ts';
import { html, type Markup } from '../../../widgets/markup.ts';
import type { PartQueueEntry } from '../common/PartList.ts';
import { deleteButton, reasonLine } from '../common/partListMarkup.ts';
import { resolutionWarning, type StickerTab } from './stickerParts.ts';

const BUTTONS = [
  { action: 'original', text: 'thumb.originalImage', sign: html`<i class="ic ic-image"></i>`, ofPicture: true },
  { action: 'nobg', text: 'thumb.rembgImage', sign: html`<i class="ic ic-cutout"></i>`, ofPicture: true },
  { action: 'pdf', text: 'thumb.pdfView', sign: html`<i class="ic ic-file"></i>`, ofPicture: false },
  { action: 'illustrator', text: 'thumb.openInIllustrator', sign: html`<b>Ai</b>`, ofPicture: false },
] as const;

export type StickerAction = (typeof BUTTONS)[number]['action'];

export interface StickerRow {
  readonly part: QueuedPartRow;
  readonly entry: PartQueueEntry;
  /** Of its page, once that is known. */
  readonly size: string | undefined;
  readonly tab: StickerTab;
}

/** One line of the sticker list. */
export function stickerRow({ part, entry, size, tab }: StickerRow): Markup {
  const { job_id, file_name, origin } = part;
  const { failed, locked } = entry;
  const warning = resolutionWarning(part);
  const isDieCut = tab === 'diecut';
  const state = stateOf(part, entry, warning);
  return html`
    <div class="thumb-item sticker ${state}" data-uuid="${job_id}" tabindex="-1" role="group" aria-label="${file_name}">
      <input type="checkbox" tabindex="-1" aria-label="${file_name}" ${locked && 'checked'} ${(failed || locked) && 'disabled'}>
      <div class="thumb-pic">${thumbnail(part)}</div>
      <div class="thumb-name">
        ${failed && reasonLine(part)}
        ${!failed && warning && html`<span class="cut reason" title="${warning}">${warning}</span>`}
        <span class="cut" title="${file_name}">${file_name}</span>
        <span class="tags"><span class="size">${size ?? t('thumb.extracting')}</span>${origin === 'web' && orderTag(part)}</span>
      </div>
      ${isDieCut && quantityField(entry)}
      ${isDieCut && html`<span class="sticker-acts">${BUTTONS.filter(({ ofPicture }) => origin !== 'web' || !ofPicture).map(actionButton)}</span>`}
      ${deleteButton()}
      ${state === 'processing' && html`<span class="busy"><i class="ring"></i>${t('thumb.converting')}</span>`}
    </div>`;
}

function stateOf({ ready }: QueuedPartRow, { failed, locked }: PartQueueEntry, warning: string): string {
  if (failed) return 'failed';
  if (locked) return 'remaining';
  if (warning) return 'warned';
  return ready === false ? 'processing' : '';
}

function thumbnail({ job_id, folder_path, thumb_exists, verify_status }: QueuedPartRow): Markup | string {
  const address = localFileAddress(joinPath(folder_path, 'derived', 'thumbs', `${job_id}.png`));
  if (thumb_exists !== false) return html`<img src="${address}" alt="" loading="lazy" draggable="false">`;
  if (verify_status === 'fail') return t('thumb.noImage'); // None will come.
  return html`<i class="ring" role="img" title="${t('thumb.processing')}" aria-label="${t('thumb.processing')}"></i>`;
}

function quantityField({ quantity, failed, locked }: PartQueueEntry): Markup {
  return html`
    <div class="thumb-qty">
      <label>${t(locked ? 'thumb.remaining' : 'thumb.qtyLabel')}</label>
      <input class="thumb-quantity-input" type="number" tabindex="-1" min="0" value="${quantity}" aria-label="${t('thumb.qtyLabel')}" ${(failed || locked) && 'disabled'}>
    </div>`;
}

function actionButton({ action, text, sign }: (typeof BUTTONS)[number]): Markup {
  return html`<button type="button" tabindex="-1" class="icon-btn sm" data-action="${action}" title="${t(text)}" aria-label="${t(text)}">${sign}</button>`;
}

/** Where the part comes from; the tooltip tells what was ordered. */
function orderTag({ order }: QueuedPartRow): Markup {
  const { nest_unit: unit, product_type, cut_type, sheet_cut_line = 0, shape, order_code } = order ?? {};
  const facts = [product_type, cut_type, sheet_cut_line > 0 && `sheet ${sheet_cut_line}mm`, shape, order_code];
  const names = [t('thumb.originWeb'), unit && t(unit === 'sheet' ? 'thumb.unitSheet' : 'thumb.unitShape')];
  const joined = (texts: readonly unknown[]) => texts.filter(Boolean).join(' · ');
  return html`<span class="tag blue" title="${joined(facts)}">${joined(names)}</span>`;
}
