import type { SheetJobRow } from '../../../../shared/jobs.ts';
import { isCovered, marksWithWhite, roundMarks } from '../../../../shared/nest/registerMarks.ts';
import { jobIdOf, type PlacedSheetCopy, type SheetNestingResult } from '../../../../shared/nest/sheetNesting.ts';
import { t } from '../../../i18nRenderer.ts';
import { element, elementIfThere } from '../../../widgets/element.ts';
import { build, html, type Markup } from '../../../widgets/markup.ts';
import { drawSheet } from './sheetDrawing.ts';
import { pictureAddress } from './sheetPictures.ts';

export interface SheetResultEvents {
  jobOf(jobId: string): SheetJobRow | undefined;
  doneAsked(sheet: number, result: SheetNestingResult): void;
}

/** The packed sheets, one card for each with a drawing and a button that has the sheet produced. */
export class SheetResultView {
  readonly #events: SheetResultEvents;
  #result: SheetNestingResult | null = null;
  #isProducing = false;

  constructor(events: SheetResultEvents) {
    this.#events = events;
  }

  /** What the cards show; null before the first result and after the last card. */
  get result(): SheetNestingResult | null {
    return this.#result;
  }

  get isProducing(): boolean {
    return this.#isProducing;
  }

  show(result: SheetNestingResult): void {
    const area = elementIfThere('sheetTabPdfPreview');
    if (!area) return;
    this.#result = result;
    area.innerHTML =
      html`${summary(result)}<div class="sheets">${result.pages.map((_, sheet) => card(sheet, result))}</div>`.text;
    const pictureOf = this.#pictures();
    const { sheetW: width, sheetH: height, registerMark } = result;
    const marks = roundMarks(registerMark, width, height);
    for (const [sheet, boxes] of result.pages.entries()) {
      drawSheet(element<HTMLCanvasElement>(`sheetPageCanvas_${sheet}`), {
        boxes,
        width,
        height,
        pictureOf,
        marks,
      });
      buttonOf(sheet)!.addEventListener('click', () => this.#events.doneAsked(sheet, result));
    }
    this.#enableButtons(!this.#isProducing);
  }

  /** While a sheet is being produced no other one can be asked for: two at a time could end in one file. */
  async whileProducing(sheet: number, produce: () => Promise<void>): Promise<void> {
    this.#isProducing = true;
    this.#enableButtons(false);
    buttonOf(sheet)?.prepend(build(html`<i class="ring"></i>`));
    try {
      await produce();
    } finally {
      this.#isProducing = false;
      this.#enableButtons(true);
      document.querySelector('.sheet-card .ring')?.remove();
    }
  }

  #enableButtons(on: boolean): void {
    for (const button of document.querySelectorAll<HTMLButtonElement>('.sheet-card button')) button.disabled = !on;
  }

  removeSheet(sheet: number): void {
    buttonOf(sheet)?.closest('.sheet-card')?.remove();
    if (!document.querySelector('.sheet-card')) this.clear();
  }

  clear(): void {
    this.#result = null;
    elementIfThere('sheetTabPdfPreview')?.replaceChildren();
  }

  /** The copies of a job share one picture. */
  #pictures() {
    const loaded = new Map<string, Promise<HTMLImageElement | null>>();
    return (box: PlacedSheetCopy) => {
      const id = jobIdOf(box);
      const job = this.#events.jobOf(id);
      if (!loaded.has(id)) loaded.set(id, job?.folder_path ? loadPicture(pictureAddress(job)) : Promise.resolve(null));
      return loaded.get(id)!;
    };
  }
}

function summary({ stats, unplaced }: SheetNestingResult): Markup {
  const unit = t('sheetNest.unit');
  const moreFollow = unplaced.some(({ reason }) => reason === undefined);
  return html`
    <div class="summary">
      ${t('sheetNest.total')} <b>${stats.totalBoxes}</b>${unit}<i>|</i><b>${stats.pageCount}</b> ${t('sheetNest.sheet')}<i>|</i>
      ${t('sheetNest.placed')} <b class="ok">${stats.placedCount}</b>${unit}<i>|</i>
      ${t('sheetNest.unplaced')} <b class="bad">${stats.unplacedCount}</b>${unit}
      ${moreFollow && html`<span class="muted">${t('sheetNest.moreFollow')}</span>`}
    </div>`;
}

function card(sheet: number, result: SheetNestingResult): Markup {
  return html`
    <article class="sheet-card">
      <header>
        ${sheetFacts(sheet, result)}
        <button type="button" class="btn sm push" data-sheet="${sheet}">${t('sheetNest.complete')}</button>
      </header>
      ${coversMarks(sheet, result) && html`<p class="warn-text">${t('sheetNest.marksCovered')}</p>`}
      <canvas id="sheetPageCanvas_${sheet}"></canvas>
    </article>`;
}

/** Only pages that leave no room for the marks lie below them. */
function coversMarks(sheet: number, { pages, sheetW, sheetH, registerMark, whiteUnder }: SheetNestingResult): boolean {
  const marks = marksWithWhite(registerMark, whiteUnder, sheetW, sheetH);
  return marks.some((mark) => isCovered(mark, pages[sheet]!));
}

/** Its number, how much of it is filled, and how many copies it holds. */
export function sheetFacts(sheet: number, { pages, stats }: SheetNestingResult): Markup {
  return html`
    <strong>${t('sheetNest.sheet')} ${sheet + 1}</strong>
    <span class="muted">(${stats.fillRates[sheet] ?? 0}%)</span>
    <span class="muted">${pages[sheet]?.length ?? 0}${t('sheetNest.unit')}</span>`;
}

function loadPicture(address: string): Promise<HTMLImageElement | null> {
  return new Promise((resolve) => {
    const picture = new Image();
    picture.onload = () => resolve(picture);
    picture.onerror = () => resolve(null);
    picture.src = address;
  });
}

const buttonOf = (sheet: number) => document.querySelector<HTMLElement>(`.sheet-card button[data-sheet="${sheet}"]`);
