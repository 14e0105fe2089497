/*
 * Lists the nesting sheets of a range of days in a workspace tab, with buttons that open each
 * sheet's folder and files. A click on the tab reaches the listener set by `bind`, which draws the
 * filter and the empty table once per page and then loads the rows; the search button and the date
 * fields load them again. The date fields themselves hold the range. Whoever draws the page anew
 * has to call `forget`, or the next click would load into a table that is gone. The Illustrator
 * state is remembered, since rows may be drawn long after it was reported.
 */
import type { NestingSheetRecord } from '../../../../shared/channels/index.ts';
import { type TextKey, t } from '../../../i18nRenderer.ts';
import { html, type Markup } from '../../../widgets/markup.ts';

type Column = 'openFolder' | 'openPdf' | 'openCutPdf' | 'openAi';

export interface StatusTableOptions {
  /** Id of the tab's content, which the table fills. */
  readonly container: string;
  /** Id of the workspace whose tab "nestingInfo" opens the table. */
  readonly workspace: string;
  /** Begins the ids of the fields, the count and the body. */
  readonly idPrefix: string;
  /**
   * Their order here is the order of the columns after the fixed ones.
   */
  readonly buttons: readonly Column[];
  /**
   * Left out, it lets each row through; the count shown covers just the rows that pass.
   */
  readonly isListed?: (row: NestingSheetRecord) => boolean;
}

const DAYS_SHOWN = 3;
const COLUMNS: readonly TextKey[] = [
  'info.colNo',
  'info.colSheetNo',
  'info.colTotalParts',
  'info.colPath',
  'info.colCreatedAt',
];

/** The sheets that were produced in a range of days, with what is left of their files to open. */
export class NestingStatusTable {
  readonly #options: StatusTableOptions;
  #isDrawn = false;
  #isIllustratorConnected = false;
  /** Counts the reloads: only the answer to the latest one is drawn. */
  #latestLoad = 0;

  constructor(options: StatusTableOptions) {
    this.#options = options;
  }

  /**
   * Looked up at each use, because the element may have been replaced with its page.
   */
  get container(): HTMLElement | null {
    return document.getElementById(this.#options.container);
  }

  /** Listens on the whole document, so that it outlives the pages that are drawn one after another. */
  bind(): void {
    const tab = `#${this.#options.workspace} .workspace-tab[data-tab="nestingInfo"]`;
    document.addEventListener('click', ({ target }) => {
      // `closest` also catches a click on something inside the tab.
      if (target instanceof Element && target.closest(tab)) this.#activate();
    });
  }

  /** The page has been drawn again. */
  forget(): void {
    this.#isDrawn = false;
  }

  /** Brings the tab to the front, with a range that reaches today. */
  show(): void {
    // Missing before the first drawing, which sets today itself. The dates are compared as text,
    // which works because YYYY-MM-DD sorts by time; an end later than today stays.
    const end = this.#element<HTMLInputElement>('EndDate');
    const today = isoDate(new Date());
    if (end && end.value < today) end.value = today;
    // Opens the tab through a real click, so the listener from `bind` must be in place for the
    // table to load.
    document.querySelector<HTMLElement>(`#${this.#options.workspace} .workspace-tab[data-tab="nestingInfo"]`)?.click();
  }

  /**
   * Leaves a table alone that was never opened: its first activation loads it anyway.
   */
  reloadWhenDrawn(): void {
    if (this.#isDrawn && this.#element('TableBody')) void this.#load();
  }

  setIllustratorConnected(connected: boolean): void {
    this.#isIllustratorConnected = connected;
    for (const button of this.container?.querySelectorAll<HTMLButtonElement>('[data-open="openAi"]') ?? []) {
      // An empty path marks a file that does not exist, so its button stays disabled even with
      // Illustrator connected.
      button.disabled = !connected || !button.dataset['path'];
    }
  }

  #activate(): void {
    const { container } = this;
    if (!container) return;
    // Drawing comes first, since `#load` takes the range from the fields that it creates. Later
    // activations keep the chosen dates and just load again.
    if (!this.#isDrawn) {
      this.#isDrawn = true;
      this.#draw(container);
    }
    void this.#load();
  }

  #draw(container: HTMLElement): void {
    const { idPrefix: id, buttons } = this.#options;
    const start = new Date();
    // On the 10th the range begins at the 7th; early in a month `setDate` goes back into the month
    // before.
    start.setDate(start.getDate() - DAYS_SHOWN);
    container.innerHTML = html`
      <div class="filter">
        <label for="${id}StartDate" data-i18n="info.startDate">${t('info.startDate')}</label>
        <input type="date" class="field" id="${id}StartDate" value="${isoDate(start)}">
        ~ <label for="${id}EndDate" data-i18n="info.endDate">${t('info.endDate')}</label>
        <input type="date" class="field" id="${id}EndDate" value="${isoDate(new Date())}">
        <button type="button" class="btn" id="${id}SearchBtn" data-i18n="info.search">${t('info.search')}</button>
        <span class="count" id="${id}Count"></span>
      </div>
      <div class="table-wrap">
        <table class="table">
          <thead><tr>${COLUMNS.map(headCell)}${buttons.map((button) => headCell(`info.${button}`))}</tr></thead>
          <tbody id="${id}TableBody"></tbody>
        </table>
      </div>`.text;
    this.#element('SearchBtn')!.addEventListener('click', () => void this.#load());
    for (const date of ['StartDate', 'EndDate'])
      this.#element(date)!.addEventListener('change', () => void this.#load());
    // One listener on the body serves all rows, also those that later loads put in place of the
    // present ones.
    this.#element('TableBody')!.addEventListener('click', ({ target }) => {
      if (target instanceof HTMLButtonElement) void open(target);
    });
  }

  async #load(): Promise<void> {
    const startDate = this.#element<HTMLInputElement>('StartDate')?.value;
    const endDate = this.#element<HTMLInputElement>('EndDate')?.value;
    // A cleared date field is empty text: nothing is asked for then, and the rows on screen stay.
    if (!startDate || !endDate) return;
    this.#latestLoad += 1;
    const load = this.#latestLoad;
    const rows = await window.qk.invoke('db:getNestingSheetInfo', { startDate, endDate }).catch((error: unknown) => {
      console.error('[Nesting status] The sheets could not be listed:', error);
      return [];
    });
    // If request 1 answers after request 2 was sent, 1 no longer equals 2 and its rows are
    // dropped. A failed request counts as an empty list and shows the line for no data.
    if (load === this.#latestLoad) this.#drawRows((rows ?? []).filter(this.#options.isListed ?? (() => true)));
  }

  #drawRows(rows: readonly NestingSheetRecord[]): void {
    const [count, body] = [this.#element('Count'), this.#element('TableBody')];
    if (!count || !body) return;
    const { buttons } = this.#options;
    count.textContent = t('info.totalCount', { count: rows.length });
    // Key and number stay on the element beside the text, so the count can be put into another
    // language without a new load.
    Object.assign(count.dataset, { i18n: 'info.totalCount', i18nCount: rows.length });
    const none = html`<tr><td colspan="${COLUMNS.length + buttons.length}" class="none" data-i18n="info.noData">${t('info.noData')}</td></tr>`;
    body.innerHTML = html`${rows.length > 0 ? rows.map((row, index) => this.#line(row, index + 1)) : none}`.text;
  }

  #line(row: NestingSheetRecord, number: number): Markup {
    const files = filesOf(row);
    const folder = files.openFolder.path;
    const buttons = this.#options.buttons.map((column) => {
      const { path, exists } = files[column];
      // Opening in Illustrator needs the link as well as the file; the other columns need just the
      // file.
      const isEnabled = exists && (column !== 'openAi' || this.#isIllustratorConnected);
      return html`<td><button type="button" class="link" data-open="${column}" data-path="${exists && path}" ${!isEnabled && 'disabled'} data-i18n="info.${column}">${t(`info.${column}`)}</button></td>`;
    });
    return html`
      <tr>
        <td class="num">${number}</td><td>${row.sheet_number}</td><td class="num">${row.total_parts}</td>
        <td class="path" title="${folder}">${folder}</td><td>${unbroken(row.created_at)}</td>${buttons}
      </tr>`;
  }

  #element<E extends HTMLElement = HTMLElement>(suffix: string): E | null {
    return document.getElementById(this.#options.idPrefix + suffix) as E | null;
  }
}

interface SheetFile {
  readonly path: string;
  readonly exists: boolean;
}

/**
 * Works out the paths of one sheet from its PDF: `/out/s1/sheet.pdf` gives the folder `/out/s1`
 * and the design file `/out/s1/sheet.ai`. Without an output path the folder is empty and counts as
 * not there.
 */
function filesOf(row: NestingSheetRecord): Record<Column, SheetFile> {
  const { output_path, pdfExists, aiExists, cutPath, cutExists } = row;
  const pdf = output_path || '';
  const folder = pdf.replace(/[\\/][^\\/]*$/, '');
  return {
    openFolder: { path: folder, exists: folder !== '' },
    openPdf: { path: pdf, exists: pdfExists },
    openCutPdf: { path: cutPath, exists: cutExists },
    // Illustrator also opens the PDF, when the design file is not there.
    openAi: { path: aiExists ? pdf.replace(/\.pdf$/i, '.ai') : pdf, exists: aiExists || pdfExists },
  };
}

const FAILURES: Record<Column, TextKey> = {
  openFolder: 'info.folderOpenFailed',
  openPdf: 'info.pdfOpenFailed',
  openCutPdf: 'info.pdfOpenFailed',
  openAi: 'info.aiOpenFailed',
};

async function open({ dataset }: HTMLButtonElement): Promise<void> {
  const { path } = dataset;
  const column = dataset['open'] as Column;
  // A button drawn without a path has nothing to open.
  if (!path) return;
  try {
    // Illustrator is reached through the application; folders and PDFs are opened by path.
    if (column === 'openAi') await window.qk.notify('ILLUSTRATOR.OPEN_FILE', { filePath: path });
    else await window.qk.invoke('fs:openFile', path);
  } catch (error) {
    console.error('[Nesting status] The file was not opened:', error);
    alert(t(FAILURES[column]));
  }
}

/**
 * These classes match those of the body cells in `#line`, so that head and column line up. Keys
 * not listed get no class.
 */
const ALIGNMENTS: Partial<Record<TextKey, string>> = {
  'info.colNo': 'num',
  'info.colTotalParts': 'num',
  'info.colPath': 'path',
};

function headCell(key: TextKey): Markup {
  return html`<th class="${ALIGNMENTS[key]}" data-i18n="${key}">${t(key)}</th>`;
}

/** A date and a time, which may stand in two lines, but have no break of their own. */
function unbroken(moment: string): Markup {
  const [day, time] = moment.split(' ');
  return html`<span class="whole">${day}</span> <span class="whole">${time}</span>`;
}

/** The day of a local date, as YYYY-MM-DD. */
function isoDate(date: Date): string {
  // Takes the local day, where `toISOString` would give the UTC day, which can differ around
  // midnight. The padding is what date fields require and what lets `show` compare dates as text.
  const twoDigits = (value: number) => String(value).padStart(2, '0');
  return `${date.getFullYear()}-${twoDigits(date.getMonth() + 1)}-${twoDigits(date.getDate())}`;
}
