/*
 * Fills the preview area `tabPdfPreview` with a picture made from a PDF or with an image that
 * exists already, under a head with the file's name and a download button. Both ways go through
 * `showPreview`, which replaces the whole content of the area, so a new preview drops the old one
 * together with its listeners. The path kept on the head later links the preview to its part: when
 * parts are deleted, it decides whether the area is emptied.
 */
import { localFileAddress } from '../../../../shared/address.ts';
import type { Notifications } from '../../../../shared/mediator/events.ts';
import { t } from '../../../i18nRenderer.ts';
import { joinPath } from '../../../paths.ts';
import { emptyStage } from '../../../widgets/emptyStage.ts';
import { build, html, type Markup } from '../../../widgets/markup.ts';
import { showFailure } from '../../../widgets/message.ts';
import { showWorkspaceTab } from '../../../widgets/workspaceTabs.ts';
import { ScreenMediator } from '../../ScreenMediator.ts';

/** What a preview's download button saves. */
interface ShownFile {
  readonly path: string;
  readonly name: string;
  /**
   * Handed on to `fs:downloadFile`; stays unset for an image that is not a cut-out.
   */
  readonly kind?: 'pdf' | 'rembg';
}

const PREVIEW_WIDTH = 800;

/** The large preview beside a part list. */
export class MainCanvasMediator extends ScreenMediator {
  /**
   * The download button gets the PDF itself, not the picture that is rendered for the screen.
   */
  async respondToThumbnailClicked({ pdfPath, originalName }: Notifications['ThumbnailClicked']): Promise<void> {
    const file: ShownFile = { path: pdfPath, name: originalName || nameOf(pdfPath), kind: 'pdf' };
    const size = html`<span class="hint" id="pdf-dimensions"></span>`;
    const area = showPreview(file, size, html`<div class="stage" id="pdfCanvasWrap">${t('canvas.pdfLoading')}</div>`);
    if (!area) return;
    const label = area.querySelector('#pdf-dimensions')!;
    const stage = area.querySelector('#pdfCanvasWrap')!;
    try {
      // The picture goes beside the original: `/jobs/p1/original.pdf` loses its last part and
      // gives `preview.png` in the folder `derived` under `/jobs/p1`.
      const outputPath = joinPath(pdfPath.replace(/[\\/]original\.pdf$/i, ''), 'derived', 'preview.png');
      const answer = await window.qk.invoke('pdf:preview', { pdfPath, outputPath, width: PREVIEW_WIDTH });
      // A later click, or another page, has replaced these two elements: then nobody sees what is written into them.
      if (!answer.ok) throw new Error(answer.error || 'Preview generation failed');
      const { widthMm, heightMm } = answer;
      // The file may have been drawn again under its old name.
      const address = `${localFileAddress(answer.outputPath || outputPath)}?t=${Date.now()}`;
      const image = imageOf(address, file.name);
      // Both listeners are added in the same run of code that creates the image, so neither event
      // can come before them. The size appears once the picture is there, and stays blank if
      // either measure is missing or zero.
      image.addEventListener('load', () => {
        label.textContent = widthMm && heightMm ? `${widthMm} x ${heightMm} mm` : '';
      });
      image.addEventListener('error', () => stage.replaceChildren(failure(t('canvas.imageError'))));
      stage.replaceChildren(image);
    } catch (error) {
      console.error('[MainCanvasMediator] PDF preview failed:', error);
      label.textContent = '';
      stage.replaceChildren(failure(t('canvas.pdfError')));
    }
  }

  respondToStickerImagePreview({ imagePath, originalName, label }: Notifications['StickerImagePreview']): void {
    const name = originalName || nameOf(imagePath);
    // The label arrives as translated text and is compared as such, so whoever sends it has to
    // take it from the same key.
    const isCutOut = label === t('thumb.rembgImage');
    const caption = html`<span class="caption">${label}</span>`;
    const file: ShownFile = isCutOut ? { path: imagePath, name, kind: 'rembg' } : { path: imagePath, name };
    // Undefined when the page has no preview area; the optional calls below then do nothing.
    const stage = showPreview(file, caption, html`<div class="stage"></div>`)?.querySelector('.stage');
    const image = imageOf(localFileAddress(imagePath), name);
    image.style.background = 'none';
    image.addEventListener('error', () => stage?.replaceChildren(failure(t('canvas.imageMissing'))));
    stage?.replaceChildren(image);
  }

  /**
   * Compares whole folder names: the part `a1` matches `/parts/a1/original.pdf`, but not
   * `/parts/a12/original.pdf`. Without an area or a head the list of folders is empty and nothing
   * matches, which is why `area` can be relied on in the last line.
   */
  respondToPartsDeleted({ uuids }: Notifications['PartsDeleted']): void {
    const area = document.getElementById('tabPdfPreview');
    const folders = area?.querySelector<HTMLElement>('.stage-head')?.dataset['path']?.split(/[\\/]/) ?? [];
    if (uuids.some((uuid) => folders.includes(uuid))) area!.replaceChildren(build(emptyStage));
  }
}

/** Brings the preview to the front with a head of its own; null when the current page has none. */
function showPreview(file: ShownFile, facts: Markup, stage: Markup): HTMLElement | null {
  const area = document.getElementById('tabPdfPreview');
  if (!area) return null;
  showWorkspaceTab('pdfPreview');
  area.classList.add('active');
  const head = build(html`
    <div class="stage-head" data-path="${file.path}">
      <span class="cut" title="${file.name}">${file.name}</span>
      ${facts}
      <button type="button" class="icon-btn push" id="previewDownloadBtn" title="${t('canvas.download')}"
        data-i18n="canvas.download" data-i18n-attr="title"><i class="ic ic-import"></i></button>
    </div>`);
  head.querySelector('button')!.addEventListener('click', () => {
    window.qk
      .invoke('fs:downloadFile', file.path, file.name, file.kind)
      .catch((error: unknown) => showFailure(t('canvas.download'), error));
  });
  area.replaceChildren(head, build(stage));
  return area;
}

function imageOf(address: string, name: string): HTMLImageElement {
  return build(html`<img class="sheet" src="${address}" alt="${name}" draggable="false">`);
}

function failure(message: string): HTMLElement {
  return build(html`<div class="empty err"><i class="ic ic-stop l"></i><strong>${message}</strong></div>`);
}

/**
 * Splits at both kinds of separator, so `C:\in\card.pdf` and `/in/card.pdf` both give `card.pdf`.
 */
function nameOf(path: string): string {
  return path.split(/[\\/]/).at(-1) ?? path;
}
