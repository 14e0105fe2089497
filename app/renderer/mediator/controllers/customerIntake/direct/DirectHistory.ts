import type { DirectBatchRow } from '../../../../../shared/intake/directIntake.ts';
import { localStamp } from '../../../../../shared/intake/remoteRows.ts';
import { t } from '../../../../i18nRenderer.ts';
import { Dialog } from '../../../../widgets/Dialog.ts';
import { makeWayForFiles } from '../../../../widgets/fileDrop.ts';
import { html, type Markup } from '../../../../widgets/markup.ts';
import { type HistoryPiece, historyParts } from './historyPieces.ts';

const RELOAD_MS = 400;

export interface DirectHistoryParts {
  readonly openFolder: (id: string) => void;
  readonly openResult: (id: string) => void;
}

/** The window with the batches that were put in on this computer in the last month. */
export class DirectHistory {
  readonly #parts: DirectHistoryParts;
  #dialog: Dialog;
  #loads = 0;
  #reload: ReturnType<typeof setTimeout> | undefined;
  /** Whose rows stand there. */
  #shown = '';

  constructor(parts: DirectHistoryParts) {
    this.#parts = parts;
    this.#dialog = this.#build();
  }

  open(): void {
    this.#say(t('intakeDirect.history.loading'));
    this.#dialog.open();
    void this.#load();
  }

  /** A batch has changed; what comes in the next moments is shown together. */
  refreshSoon(): void {
    if (!this.#dialog.isOpen) return;
    this.#reload ??= setTimeout(() => {
      this.#reload = undefined;
      void this.#load();
    }, RELOAD_MS);
  }

  /** In the language of the moment. */
  rebuild(): void {
    const wasOpen = this.#dialog.isOpen;
    this.#dialog.remove();
    this.#dialog = this.#build();
    if (wasOpen) this.open();
  }

  #build(): Dialog {
    const dialog = new Dialog({
      id: 'intakeDirectHistory',
      title: t('intakeDirect.history.title'),
      body: html`
        <p class="muted">${t('intakeDirect.history.sub', { days: 30, max: 100 })}</p>
        <table class="table"><tbody></tbody></table>`,
      buttons: html`<button type="button" class="btn" data-close>${t('intakeDirect.history.close')}</button>`,
      closesOutside: true,
    });
    makeWayForFiles(dialog.element, () => dialog.close());
    dialog.element.addEventListener('click', ({ target }) => {
      const button = (target as HTMLElement).closest<HTMLElement>('[data-does]');
      const id = button?.closest('tr')?.dataset['id'];
      if (!button || !id) return;
      if (button.dataset['does'] === 'folder') this.#parts.openFolder(id);
      else this.#parts.openResult(id);
    });
    return dialog;
  }

  async #load(): Promise<void> {
    this.#loads += 1;
    const load = this.#loads;
    const rows = await window.qk.invoke('intake:direct:list').catch((error: unknown) => {
      console.warn('[DirectIntake] 내역 실패:', error);
      return null;
    });
    if (load !== this.#loads || !this.#dialog.isOpen) return;
    if (!rows) this.#say(t('intakeDirect.history.loadFailed'));
    else if (rows.length === 0) this.#say(t('intakeDirect.history.empty'));
    else this.#draw(rows);
  }

  get #list(): HTMLElement {
    return this.#dialog.element.querySelector('tbody')!;
  }

  #say(text: string): void {
    this.#shown = '';
    this.#list.innerHTML = html`<tr><td class="none">${text}</td></tr>`.text;
  }

  /** Rows that are there already change in place: the focus and a selected text stay. */
  #draw(rows: readonly DirectBatchRow[]): void {
    const ids = rows.map(({ id }) => id).join();
    if (ids !== this.#shown) this.#list.innerHTML = html`${rows.map(rowOf)}`.text;
    this.#shown = ids;
    for (const [index, row] of rows.entries()) {
      const item = this.#list.children[index]!;
      const result = html`${historyParts(row).map(pieceOf)}`.text;
      const cell = item.querySelector<HTMLElement>('.pieces')!;
      if (cell.dataset['drawn'] !== result) cell.innerHTML = result;
      cell.dataset['drawn'] = result;
      item.querySelector<HTMLButtonElement>('[data-does=folder]')!.disabled = !row.folderExists;
    }
  }
}

function rowOf({ id, at, files }: DirectBatchRow): Markup {
  return html`
    <tr data-id="${id}">
      <td>${localStamp(at)}</td>
      <td class="num">${t('intakeDirect.history.files', { n: files, count: files })}</td>
      <td><div class="pieces"></div></td>
      <td><button type="button" class="link" data-does="folder">${t('intakeDirect.openFolder')}</button></td>
      <td><button type="button" class="link" data-does="result">${t('intakeDirect.viewResult')}</button></td>
    </tr>`;
}

function pieceOf({ text, tone, tip, isRunning }: HistoryPiece): Markup {
  return html`<span class="${tone}" title="${tip}">${isRunning && html`<i class="ring"></i>`}${text}</span>`;
}
