/*
 * Shows the nesting status of sheet jobs by passing menu and Illustrator notifications on to a
 * shared status table, which is set up here with its container, id prefix and buttons.
 */
import type { Notifications } from '../../../../shared/mediator/events.ts';
import { ScreenMediator } from '../../ScreenMediator.ts';
import { NestingStatusTable } from '../common/NestingStatusTable.ts';

/** The status tab of the sheet nesting page: the sheet PDFs only. */
export class SheetInfoMediator extends ScreenMediator {
  readonly #table = new NestingStatusTable({
    container: 'sheetTabNestingInfo',
    workspace: 'sheetWorkspace',
    idPrefix: 'ssi',
    buttons: ['openPdf', 'openAi'],
    isListed: ({ product_type }) => product_type === 'sheet',
  });

  override init(): void {
    this.#table.bind();
  }

  respondToMenuChangedToKeyring(): void {
    this.#table.forget();
  }

  respondToIllustratorStatusChanged(status: Notifications['IllustratorStatusChanged']): void {
    // A missing status counts as not connected.
    this.#table.setIllustratorConnected(Boolean(status?.connected));
  }
}
