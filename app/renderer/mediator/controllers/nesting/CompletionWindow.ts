/*
 * Shows the result of a nesting run, waits for its preview picture and reports whether the user
 * confirmed or cancelled. `open` stores the result, writes the figures and starts polling for the
 * picture; a click closes the window first and then passes the result to the events. The stored
 * result is the shared state: it tells whether the window is open, and the polling loop compares
 * it to notice that it has become outdated. The picture replaces the card, so closing draws the
 * card again for the next result.
 */
import type { NestingResult, QkOutput } from '../../../../shared/nest/nestingResult.ts';
import { t } from '../../../i18nRenderer.ts';
import { element } from '../../../widgets/element.ts';
import { html, Markup } from '../../../widgets/markup.ts';
import { coverPage } from '../../../widgets/pageCover.ts';
import { figuresOf, megabytesOf, resultWarnings, warningTexts } from './completionFigures.ts';
import { completionFooter, resultCard } from './completionMarkup.ts';
import { isCompletePng } from './png.ts';
import { type CutLines, readCutLines, sheetPicture } from './sheetPicture.ts';

const PICTURE_POLL_MS = 1500;
const BAR_STEP_MS = 500;

export interface CompletionEvents {
  /**
   * `asksNoMore` is the state of the skip box at the time of the click.
   */
  confirmed(result: NestingResult, asksNoMore: boolean): void;
  cancelled(result: NestingResult): void;
}

/** Shows a finished sheet and asks whether it shall be produced. */
export class CompletionWindow {
  readonly #overlay = element('nestingCompleteOverlay');
  /**
   * Null while the window is closed. Code that waits compares it with its own result after each
   * pause.
   */
  #result: NestingResult | null = null;
  #bar: ReturnType<typeof setInterval> | undefined;

  constructor(events: CompletionEvents) {
    // This must come first: the card and the buttons looked up below exist only once this markup
    // is in the page.
    this.#overlay.innerHTML =
      html`<div class="stage" id="nestingCompletePdfArea" style="container-type: size"></div>${completionFooter()}`.text;
    this.#drawCard();
    const whenClicked = (id: string, answer: (result: NestingResult) => void) =>
      element(id).addEventListener('click', () => {
        // Taken before closing, which sets the field to null. The window is already closed when
        // the answer runs, so the handler may open the next result at once. A click without a
        // result does nothing.
        const result = this.#result;
        this.#close();
        if (result) answer(result);
      });
    whenClicked('nestingCompleteConfirm', (result) => events.confirmed(result, skipBox().checked));
    whenClicked('nestingCompleteCancel', (result) => events.cancelled(result));
  }

  open(result: NestingResult): void {
    // A result that is still open is dropped without an answer: neither event is called for it.
    this.#close();
    this.#result = result;
    this.#writeFigures(result);
    skipBox().checked = false;
    // Without a path no picture will come, so neither the bar nor the polling starts, and
    // `#writeFigures` says so in the label.
    if (result.nestedThumbPath) {
      this.#growBar();
      void this.#waitForPicture(result, result.nestedThumbPath);
    }
    this.#overlay.classList.add('active');
    coverPage(this, true);
    element('nestingCompleteConfirm').focus();
  }

  /** The texts that are made of several parts; the page translates the others itself. */
  retranslate(): void {
    if (this.#result) this.#writeFigures(this.#result);
  }

  #close(): void {
    // Keeps the page cover and the focus untouched when nothing is open, as on the first `open`.
    if (!this.#result) return;
    this.#result = null;
    clearInterval(this.#bar);
    // Brings back the elements that the picture replaced; the next `open` writes its figures into
    // them.
    this.#drawCard();
    (document.activeElement as HTMLElement | null)?.blur(); // So that the page below gets its focus back.
    this.#overlay.classList.remove('active');
    coverPage(this, false);
  }

  #drawCard(): void {
    element('nestingCompletePdfArea').innerHTML = resultCard().text;
  }

  #writeFigures(result: NestingResult): void {
    // The sheet size is read from the settings fields as they stand now. An empty, missing or zero
    // value gives 600 by 400.
    const figures = figuresOf(result, {
      width: Number(textIn('stgWidth')) || 600,
      height: Number(textIn('stgHeight')) || 400,
    });
    write(['nestStatParts', 'nestStatPartsFooter'], figures.parts);
    write(['nestStatTime', 'nestStatTimeFooter'], figures.seconds);
    write(['nestStatSheets', 'nestStatSheetsFooter'], figures.sheet);
    write(['nestStatYieldFooter'], figures.fillRate);
    write(FILE_SIZES, html`<b>${figures.megabytes}</b>`);
    if (!result.nestedThumbPath) write(['nestPreviewLabel'], `— ${t('nest.previewNone')}`);
    const warnings = resultWarnings(result);
    show('nestWarnings', warnings.length > 0);
    write(['nestWarningTexts'], marked(warnings));
    // Must follow the single file size above, because it overwrites that with two sizes when there
    // are two files.
    this.#writeOutput(result.qkOutput);
  }

  /** Print and cut lines as two files: their names and sizes, and what the laser will make of the lines. */
  #writeOutput(output: QkOutput | null): void {
    show('nestOutputFiles', output !== null);
    for (const id of FILE_SIZE_UNITS) show(id, output === null);
    if (!output) return;
    const { printName, cutName, printSize, cutSize } = output;
    // Passed as a plain string, so file names are written as text and not read as HTML.
    write(['nestOutputFilesNames'], t('nest.outputFilesQk', { print: printName, cut: cutName }));
    const bold = (bytes: number) => html`<b>${megabytesOf(bytes)}</b>`;
    // Wrapped as `Markup` so that `write` sets it as HTML and the bold tags take effect.
    write(FILE_SIZES, new Markup(t('nest.fileSizeQk', { print: bold(printSize), cut: bold(cutSize) })));
    const warnings = warningTexts(output);
    show('nestOutputFilesWarn', warnings.length > 0);
    write(['nestOutputFilesWarn'], marked(warnings));
  }

  /** Nobody knows how long the picture takes: the bar fills within six seconds and then waits near its end. */
  #growBar(): void {
    let percent = 0;
    this.#bar = setInterval(() => {
      // 8 more every half second: 88 after 5.5 seconds, then held at 90 from the twelfth step on.
      percent = Math.min(90, percent + 8);
      // Looked up at each step, since the card that holds the bar can be replaced in the meantime.
      const fill = document.getElementById('nestPreviewBarFill');
      if (fill) fill.style.width = `${percent}%`;
    }, BAR_STEP_MS);
  }

  async #waitForPicture(result: NestingResult, path: string): Promise<void> {
    // Ends by itself once the window is closed or shows another result. There is no limit on the
    // number of tries.
    while (this.#result === result) {
      await new Promise((resolve) => setTimeout(resolve, PICTURE_POLL_MS));
      // The result is compared again after the pause, so no file is read for a window that has
      // closed.
      const png = this.#result === result && (await readPicture(path));
      if (!png) continue;
      const cutLines = await loadCutLines(result.qkOutput?.cutPreviewPath);
      // Loading the cut lines takes time as well; without this check an old picture could land in
      // the card of a newer result.
      if (this.#result !== result) return;
      clearInterval(this.#bar);
      element('nestingCompletePdfArea').replaceChildren(...sheetPicture(png, cutLines));
      return;
    }
  }
}

const FILE_SIZES = ['nestStatFileSize', 'nestStatFileSizeFooter'];
const FILE_SIZE_UNITS = ['nestStatFileSizeUnit', 'nestStatFileSizeUnitFooter'];

/** The PNG in Base64 once it is written to its end. */
async function readPicture(path: string): Promise<string | null> {
  try {
    if (!(await window.qk.invoke('fs:fileExists', path))) return null;
    const png = await window.qk.invoke('fs:readFileBase64', path);
    // The file may exist while it is still being written. Null makes the caller try again after
    // the next pause.
    return isCompletePng(png) ? png : null;
  } catch {
    return null; // It may be readable the next time.
  }
}

/**
 * The lines are an extra: with no path or a failed read the picture is shown without them. They
 * are tried once, not polled.
 */
async function loadCutLines(path: string | null | undefined): Promise<CutLines | null> {
  if (!path) return null;
  try {
    return readCutLines((await window.qk.invoke('fs:readFile', path, 'utf8')) ?? '');
  } catch (error) {
    console.warn('[Nesting] The cut lines cannot be shown:', error);
    return null;
  }
}

/** The picture takes the place of the card, and with it of some of these elements. */
function write(ids: readonly string[], content: string | Markup): void {
  for (const id of ids) {
    const target = document.getElementById(id);
    // An id that is not in the page is skipped, so the footer is still updated after the picture
    // has taken the card's place.
    if (!target) continue;
    if (content instanceof Markup) target.innerHTML = content.text;
    else target.textContent = content;
  }
}

const marked = (warnings: readonly string[]) => warnings.map((warning) => `⚠ ${warning}`).join('\n');

function show(id: string, on: boolean): void {
  const target = document.getElementById(id);
  if (target) target.hidden = !on;
}

const skipBox = () => element<HTMLInputElement>('nestingSkipConfirm');
/**
 * A missing field gives an empty text, which `Number` turns into 0, so the caller's default
 * applies.
 */
const textIn = (id: string) => (document.getElementById(id) as HTMLInputElement | null)?.value ?? '';
