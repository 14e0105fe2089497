import type { Notifications } from '../../../../shared/mediator/events.ts';
import { t } from '../../../i18nRenderer.ts';
import { html } from '../../../widgets/markup.ts';
import { ScreenMediator } from '../../ScreenMediator.ts';
import { NestingStatusTable } from '../common/NestingStatusTable.ts';

/** The status tab of the free-form page: every sheet that was confirmed, of whatever product. */
export class NestingInfoMediator extends ScreenMediator {
  readonly #table = new NestingStatusTable({
    container: 'tabNestingInfo',
    workspace: 'nestWorkspace',
    idPrefix: 'nsi',
    buttons: ['openFolder', 'openPdf', 'openCutPdf', 'openAi'],
  });

  override init(): void {
    this.#drawHint();
    this.#table.bind();
  }

  /** After a confirmation; the new sheet is listed as soon as `NestingRecordSaved` says that it is stored. */
  showNestingStatus(): void {
    this.#table.show();
  }

  respondToMenuChangedToKeyring(): void {
    this.#table.forget();
    this.#drawHint();
  }

  respondToNestingRecordSaved(): void {
    this.#table.reloadWhenDrawn();
  }

  respondToIllustratorStatusChanged(status: Notifications['IllustratorStatusChanged']): void {
    this.#table.setIllustratorConnected(Boolean(status?.connected));
  }

  #drawHint(): void {
    const { container } = this.#table;
    if (!container) return;
    container.innerHTML = html`
      <div class="stage">
        <div class="empty"><i class="ic ic-sheetnest l"></i><span data-i18n="info.startHint">${t('info.startHint')}</span></div>
      </div>`.text;
  }
}
