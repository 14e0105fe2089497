/*
 * Returns the frame of the sticker screen in its state before any part has arrived: a count for 0
 * waiting, a list marked as loading and an empty stage. It reads no data; other code finds the
 * places to fill by their ids.
 */
import { t } from '../../../i18nRenderer.ts';
import { emptyStage } from '../../../widgets/emptyStage.ts';
import { html, type Markup } from '../../../widgets/markup.ts';
import { spinnerStrip } from '../../../widgets/Spinner.ts';
import { headerCount } from '../common/headerCount.ts';
import { listIsLoading } from '../common/partListMarkup.ts';

/** The waiting stickers on the left; on the right a picture of one of them, or the sheets made of them. */
export function stickerListPage(): Markup {
  // Translated labels carry their key in data-i18n beside the text, so the two must name the same
  // key.
  return html`
    <div class="split">
      <section>
        <div class="list-head">
          <label class="check"><input type="checkbox" id="stickerSelectAll"><span data-i18n="thumb.selectAll">${t('thumb.selectAll')}</span></label>
          <span class="count" id="stickerThumbsCount">${headerCount({ waiting: 0 })}</span>
          <span class="acts"><button type="button" class="btn sm" id="stickerDeleteSelected" data-i18n="thumb.delete">${t('thumb.delete')}</button></span>
        </div>
        <div class="list" id="stickerThumbsList">${listIsLoading()}</div>
        ${spinnerStrip('stickerProgress')}
      </section>
      <section id="stickerWorkspace">
        <div class="workspace-tab-content active" data-tab="pdfPreview" id="tabPdfPreview">${emptyStage}</div>
      </section>
    </div>`;
}
