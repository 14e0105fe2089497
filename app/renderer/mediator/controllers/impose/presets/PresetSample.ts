/*
 * Shows what the preset in the editor does to a book, as small pictures of the imposed sheets with
 * notes on stops and warnings. `start` writes the frame of the column and `refresh` sets a timer,
 * after which `#impose` asks the main process and `#draw` renders the resulting PDF. `build` has
 * to come first, then `start`, since `#show` fills an element that the frame brings along. Because
 * requests may overlap, each takes a number from `#request`, and only the latest may draw.
 */
import { localFileAddress } from '../../../../../shared/address.ts';
import type { ImposeLayout, ImposeStop, ImposeWarning } from '../../../../../shared/impose/imposeCommand.ts';
import type { ImposePreviewResult } from '../../../../../shared/impose/imposeJobs.ts';
import type { ImposePreset } from '../../../../../shared/impose/preset.ts';
import { validatePreset } from '../../../../../shared/impose/presetErrors.ts';
import { warningLevel } from '../../../../../shared/impose/warnings.ts';
import { TimeLimitExceeded } from '../../../../../shared/timeLimit.ts';
import { t } from '../../../../i18nRenderer.ts';
import { withPdf } from '../../../../pdf/openPdf.ts';
import { build, html, type Markup } from '../../../../widgets/markup.ts';
import { showFailure } from '../../../../widgets/message.ts';
import { stopText } from '../imposeText/stops.ts';
import { warningText } from '../imposeText/warnings.ts';
import { buildFace } from '../preview/buildFace.ts';
import { renderPage } from '../preview/drawPage.ts';

const SAMPLE_DELAY_MS = 500;
/**
 * Used for the description in the frame; the request for the sample does not carry it.
 */
const SAMPLE_PAGES = 8;
/** Of one sheet, in pixels. */
const SAMPLE_W = 128;
/**
 * Limits how many pages of a long book are rendered.
 */
const MOST_FACES = 8;

/** Without these, no sheet can be made. */
const NEEDED_FIELDS = ['sheet', 'trim', 'bleed', 'sheetMargin', 'grid', 'gap'];

type Imposed = Extract<ImposePreviewResult, { ok: true }>;

/** The right column of the presets tab: what the preset would do as it is now, with a book of ours or one of the user's. */
export class PresetSample {
  #column!: HTMLElement;
  /** Null: the sample book. */
  #file: string | null = null;
  #timer: ReturnType<typeof setTimeout> | undefined;
  /** Of the latest request: earlier ones are not drawn any more. */
  #request = 0;

  /**
   * Asked anew at each run, so the sample is made from the draft as it is when the timer ends.
   */
  constructor(private readonly preset: () => ImposePreset | null) {}

  build(): HTMLElement {
    this.#request += 1; // What is on its way was meant for the column before.
    this.#column = build(html`<div class="imp-col imp-side"></div>`);
    this.#column.addEventListener('click', ({ target }) => {
      const { id } = target as HTMLElement;
      if (id === 'presetSampleFile') void this.#chooseFile();
      if (id === 'presetSampleBook') this.start(null);
    });
    return this.#column;
  }

  /** Begins anew with this file, or with the sample book. */
  start(file = this.#file): void {
    // Leaving out the argument keeps the current file, whereas null switches to the sample book.
    this.#file = file;
    this.#column.innerHTML = frame(file).text;
    this.refresh(0);
  }

  /** Once the user has stopped typing. */
  refresh(delay = SAMPLE_DELAY_MS): void {
    // Dropping the earlier timer makes a burst of typing one request: three keys within 500 ms
    // start it once, 500 ms after the last.
    this.stop();
    this.#timer = setTimeout(() => void this.#impose(), delay);
  }

  /**
   * Ends just the waiting. A request that is already out goes on and is drawn if no newer one
   * follows.
   */
  stop(): void {
    clearTimeout(this.#timer);
  }

  async #chooseFile(): Promise<void> {
    try {
      const [path] = await window.qk.invoke('fs:openPdfDialog');
      // Nothing chosen leaves the present sample as it is.
      if (path) this.start(path);
    } catch (error) {
      showFailure(t('impose.sample.myFile'), error);
    }
  }

  async #impose(): Promise<void> {
    const preset = this.preset();
    if (!preset) return;
    // Counted before the check of the fields, so that an older answer still on its way cannot
    // replace the hint about invalid values.
    this.#request += 1;
    const request = this.#request;
    // Mistakes elsewhere, such as in the name or the folder, do not keep the sheets from being
    // shown.
    if (validatePreset(preset).some(({ field = '' }) => NEEDED_FIELDS.includes(field))) {
      return this.#show(html`<p class="hint">${t('impose.sample.invalid')}</p>`);
    }
    const answer = await (this.#file
      ? window.qk.invoke('impose:previewFile', preset, this.#file)
      : window.qk.invoke('impose:sample', preset)
    ).catch(() => null);
    // Tested here for the time of the request; the function passed along lets `#draw` test again
    // while pages are being rendered.
    if (request === this.#request) await this.#draw(answer, () => request === this.#request);
  }

  async #draw(answer: ImposePreviewResult | null, isLatest: () => boolean): Promise<void> {
    if (!answer?.ok || !answer.layout) return this.#show(html`<p class="hint">${t('impose.sample.failed')}</p>`);
    const { layout, output, stops } = answer;
    const notes = notesOf(answer);
    if (!output || stops.length > 0) {
      return this.#show(html`${notes}<p class="hint">${t('impose.sample.noOutput')}</p>`);
    }
    // The empty frames are put in place before the PDF is opened, so the sheets and their captions
    // are seen while the pictures arrive one by one.
    this.#show(html`${notes}<div class="imp-samples"></div>`);
    const faces = layout.sheets.slice(0, MOST_FACES).map((_, index) => sampleFace(layout, index));
    this.#column.querySelector('.imp-samples')!.append(...faces.map(({ el }) => el));
    try {
      await withPdf({ url: localFileAddress(output) }, async (pdf) => {
        for (const { index, paper, pictures } of faces) {
          if (!isLatest()) return;
          // The output has one page for each face, counted from 1: the face at index 0 gets page
          // 1.
          pictures.append(await renderPage(pdf, index + 1, paper.w));
        }
      });
    } catch (error) {
      console.warn('[Impose] The sample could not be drawn:', error);
      // Any other failure is only logged, and the frames stay with the pictures they have so far.
      const isEndless = error instanceof TimeLimitExceeded && isLatest();
      if (isEndless) this.#show(html`${notes}<p class="warn-text">${t('impose.preview.endless')}</p>`);
    }
  }

  #show(content: Markup): void {
    this.#column.querySelector('.imp-samplebody')!.innerHTML = content.text;
  }
}

function frame(file: string | null): Markup {
  // Splits at both kinds of slash, so a Windows path is shortened to its file name as well.
  const subject = file
    ? t('impose.sample.fileTitle', { name: file.split(/[\\/]/).at(-1) })
    : t('impose.sample.desc', { count: SAMPLE_PAGES });
  return html`
    <h2>${t('impose.sample.title')}</h2>
    <p class="hint">${subject}</p>
    <div class="imp-samplebody"><p class="hint">${t('impose.sample.loading')}</p></div>
    <p class="hint">${t('impose.sample.legend')}</p>
    ${
      file
        ? html`<button type="button" class="btn" id="presetSampleBook">${t('impose.sample.back')}</button>`
        : html`<button type="button" class="btn" id="presetSampleFile">${t('impose.sample.myFile')}</button>`
    }`;
}

/** Fronts stand left, backs right. */
function sampleFace(layout: ImposeLayout, index: number) {
  // `index` is the place in `layout.sheets`, while `n` is the number the layout gives the sheet
  // and appears in the caption.
  const { index: n, side } = layout.sheets[index]!;
  const caption = t('impose.sample.face', {
    n,
    side: t(side === 'front' ? 'impose.sample.sideFront' : 'impose.sample.sideBack'),
  });
  // The scale brings every sheet to the same width: one of 320 gets 128 / 320 = 0.4, so a height
  // of 450 becomes 180 pixels.
  const face = buildFace(layout, index, { k: SAMPLE_W / layout.sheet.w, caption, showLabels: 'spine' });
  face.el.classList.add(side);
  return face;
}

/** Each line once: of some warnings only the details differ. */
function notesOf({ stops, warnings, stats }: Imposed): Markup[] {
  // Choices are left out, as this column has no options with which to answer them.
  const news = warnings.filter((warning) => warningLevel(warning) !== 'choice');
  const notes = [...stops.map(stopNote), ...news.map((warning) => warningNote(warning, stats.pages))];
  // The text is the key, so equal lines fall together at the place of the first.
  return [...new Map(notes.map((note) => [note.text, note])).values()];
}

function stopNote(stop: ImposeStop): Markup {
  const { head, detail } = stopText(stop);
  return html`<p class="err-text">${t('impose.status.stopped')}: ${head} — ${detail}</p>`;
}

function warningNote(warning: ImposeWarning, pages: number | undefined): Markup {
  const isReview = warningLevel(warning) === 'review';
  const { head, detail } = warningText(warning, pages);
  // The details are shown for these two codes alone. Others are reduced to their head, and several
  // of one kind can then merge in `notesOf`.
  const isOfSize = warning.code === 'detect_fallback' || warning.code === 'size_mismatch';
  return html`<p class="${isReview ? 'warn-text' : 'hint'}">${isOfSize && detail ? `${head} — ${detail}` : head}</p>`;
}
