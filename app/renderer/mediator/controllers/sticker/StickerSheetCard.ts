import { localFileAddress } from '../../../../shared/address.ts';
import { messageOf } from '../../../../shared/errors.ts';
import { type TextKey, t } from '../../../i18nRenderer.ts';
import { drawFirstPage } from '../../../pdf/firstPage.ts';
import { build, html, type Markup } from '../../../widgets/markup.ts';
import type { StickerSheet } from './makeStickerSheet.ts';
import type { Size } from './stickerSheetRules.ts';

export interface SheetCard {
  readonly uuid: string;
  readonly fileName: string;
  readonly made: StickerSheet;
  /** It is placed as it came; all others get a rectangle as their die-cut before they are cut. */
  readonly isFinished: boolean;
  /** The die-cut that the user asked for last. */
  readonly dieCut: Size | undefined;
  /** The sheet shows copies with that die-cut. */
  readonly isApplied: boolean;
  /** With the typed size of the die-cut, which may be anything; none where the sticker is finished. */
  nestAsked(typed: Size | undefined): void;
  illustratorAsked(): void;
}

/** On the screen, in pixels. */
const PREVIEW = { w: 640, h: 720 };

/** Shows a sheet below those of other stickers, in place of an earlier one of the same. */
export function showSheetCard(card: SheetCard): void {
  const area = document.getElementById('tabPdfPreview');
  if (!area) return; // The user has gone to another screen.
  let cards = area.querySelector('.sticker-sheets');
  if (!cards) {
    cards = build(html`<div class="sticker-sheets"></div>`);
    area.replaceChildren(cards);
  }
  cards.querySelector(`[data-uuid="${CSS.escape(card.uuid)}"]`)?.remove();
  const element = build(markupOf(card));
  bind(element, card);
  cards.append(element);
  element.scrollIntoView({ block: 'nearest' });
  void drawPreview(element.querySelector('.preview')!, card.made);
}

function markupOf({ uuid, fileName, made, isFinished, dieCut, isApplied }: SheetCard): Markup {
  const isReady = isFinished || isApplied;
  const { sheet, copies, size, kissCut } = made;
  return html`
    <article class="sheet-card ${!isReady && 'unfinished'}" data-uuid="${uuid}">
      <header>
        <strong class="cut" title="${fileName}">${fileName}</strong>
        <span>${sheet.w}×${sheet.h}mm</span>
        <b data-i18n="stickerSheetNest.placedCount" data-i18n-count="${copies}">${t('stickerSheetNest.placedCount', { count: copies })}</b>
        ${!isReady && html`<span class="tag warn push" data-i18n="stickerSheetNest.dieCutNotApplied">${t('stickerSheetNest.dieCutNotApplied')}</span>`}
      </header>
      <form novalidate>
        ${isFinished ? finishedSize(size) : sizeFields(dieCut)}
        ${nestButton(isReady)}
        ${isReady && html`<button type="button" class="btn sm" data-illustrator title="Illustrator">Ai</button>`}
        ${kissCut && kissCut.w > 0 && kissCut.h > 0 && html`<span class="push"><span data-i18n="stickerSheetNest.kissCutSize">${t('stickerSheetNest.kissCutSize')}</span> ${kissCut.w} × ${kissCut.h} mm</span>`}
      </form>
      <div class="preview" style="width: ${previewWidth(sheet)}px; aspect-ratio: ${sheet.w} / ${sheet.h}"></div>
    </article>`;
}

function finishedSize({ w, h }: Size): Markup {
  return html`<span data-i18n="stickerSheetNest.finishedPdf">${t('stickerSheetNest.finishedPdf')}</span> <b>${w} × ${h} mm</b>`;
}

function sizeFields(dieCut: Size | undefined): Markup {
  const field = (name: string, text: TextKey, value: number | undefined) =>
    html`<input class="field" type="number" name="${name}" min="1" step="0.1" value="${value}" placeholder="${t(text)}"
      aria-label="${t(text)}" data-i18n="${text}" data-i18n-attr="placeholder aria-label">`;
  return html`
    <span data-i18n="stickerSheetNest.dieCutSize">${t('stickerSheetNest.dieCutSize')}</span>
    ${field('width', 'stickerSheetNest.widthPlaceholder', dieCut?.w)} × ${field('height', 'stickerSheetNest.heightPlaceholder', dieCut?.h)} mm`;
}

function nestButton(isReady: boolean): Markup {
  const title = isReady ? 'stickerSheetNest.nestTitle' : 'stickerSheetNest.applyDieCutTitle';
  const attributes = html`title="${t(title)}" data-i18n="${title}" data-i18n-attr="title"`;
  if (isReady) return html`<button class="icon-btn" ${attributes}><i class="ic ic-stickersheet"></i></button>`;
  return html`<button class="btn sm" ${attributes}><span data-i18n="stickerSheetNest.applyDieCutBtn">${t('stickerSheetNest.applyDieCutBtn')}</span></button>`;
}

function bind(element: HTMLElement, { nestAsked, illustratorAsked }: SheetCard): void {
  const [width, height] = element.querySelectorAll('input');
  element.querySelector('form')!.addEventListener('submit', (event) => {
    event.preventDefault();
    // Should the size be refused, the user types another one here.
    width?.select();
    nestAsked(width && height && { w: Number.parseFloat(width.value), h: Number.parseFloat(height.value) });
  });
  element.querySelector('[data-illustrator]')?.addEventListener('click', illustratorAsked);
  if (width && height) letHeightFollow(width, height);
}

/** Most die-cuts are squares: the height is typed only where it differs. */
function letHeightFollow(width: HTMLInputElement, height: HTMLInputElement): void {
  let isTyped = height.value !== width.value;
  height.addEventListener('input', () => {
    isTyped = true;
  });
  width.addEventListener('input', () => {
    if (!isTyped) height.value = width.value;
  });
}

async function drawPreview(place: HTMLElement, { pdfPath, sheet }: StickerSheet): Promise<void> {
  try {
    const picture = await drawFirstPage({ url: localFileAddress(pdfPath) }, previewWidth(sheet) * devicePixelRatio);
    place.replaceChildren(build(html`<img src="${picture}" alt="">`));
  } catch (error) {
    const message = t('stickerSheetNest.pdfPreviewFailed', { message: messageOf(error) });
    place.replaceChildren(build(html`<p class="err">${message}</p>`));
  }
}

function previewWidth({ w, h }: Size): number {
  return Math.round(Math.min(PREVIEW.w, (PREVIEW.h * w) / h));
}
