import type { ImposeLayout } from '../../../../../../shared/impose/imposeCommand.ts';
import type { ImposeJob } from '../../../../../../shared/impose/imposeJobs.ts';
import { t } from '../../../../../i18nRenderer.ts';
import { loadRenderer } from '../../../../../pdf/openPdf.ts';
import { build, html } from '../../../../../widgets/markup.ts';
import { redraw } from '../../../../../widgets/redraw.ts';
import { autoKindName } from '../../imposeText/jobs.ts';
import { type BuiltFace, buildFace, faceBounds } from '../../preview/buildFace.ts';
import { drawProblems } from '../../preview/drawProblems.ts';
import type { ImposeJobsView } from '../ImposeJobsView.ts';
import { OutputPictures } from './OutputPictures.ts';
import { SheetZoom } from './SheetZoom.ts';
import { StagedSheet } from './StagedSheet.ts';
import { StageInput } from './StageInput.ts';
import { sheetStrip } from './sheetStrip.ts';
import { type Sides, stageToolbar, stoppedInfo } from './stageToolbar.ts';

/** For the edges of the stage, captions and scroll bars. */
const MARGIN_PX = { x: 80, y: 90 };
const GAP_PX = 28;
/** Pixels to a millimetre. Still smaller sheets would tell nothing: the stage scrolls. */
const SMALLEST_SCALE = 0.2;

/** The middle column of the jobs tab: the imposed sheets of the selected job. */
export class OutputStage {
  readonly view: ImposeJobsView;
  #column!: HTMLElement;
  #sides: Sides = 'both';
  #showLabels = true;
  /** What the zoom is meant for: another job starts with whole sheets. */
  #subject = '';
  /** Of the last flip; -1 is back. */
  #direction = 1;
  #staged: StagedSheet | null = null;
  readonly #pictures = new OutputPictures();
  readonly #zoom = new SheetZoom(() => this.#respondToZoom());
  readonly #input = new StageInput(this.#zoom, (by) => this.#goTo(this.#sheet + by));

  constructor(view: ImposeJobsView) {
    this.view = view;
  }

  build(): HTMLElement {
    this.#column = build(html`<div class="imp-col"><div class="imp-stage"></div></div>`);
    this.#column.addEventListener('click', ({ target }) => this.#click(target as HTMLElement));
    this.#column.addEventListener('change', ({ target }) => {
      this.#showLabels = (target as HTMLInputElement).checked;
      this.draw();
    });
    this.#input.bind(this.#column);
    return this.#column;
  }

  /** Another job, another sheet, or the same one after a change. */
  render(): void {
    const { job, layout, isStopped } = this.view;
    const subject = [job?.id, isStopped || this.#sides].join();
    if (subject !== this.#subject) {
      this.#subject = subject;
      this.#zoom.reset();
    }
    void loadRenderer(); // It takes a while: the first book finds it running.
    const again = isImposedAgain(job, layout) && 'rerunning';
    const stage = html`<div class="imp-stage ${again}" data-rerun="${t('impose.preview.rerunning')}"></div>`;
    redraw(
      this.#column,
      layout && !reasonForNoSheet(job, layout)
        ? html`
            ${stageToolbar({ layout, sheet: this.#sheet, sides: this.#sides, showLabels: this.#showLabels, isStopped })}
            ${stage}
            ${!isStopped && html`<p class="imp-legend">${legendOf(layout)}</p>`}
            ${sheetStrip(layout, this.#sheet)}`
        : html`${isStopped && html`<div class="imp-toolbar">${stoppedInfo()}</div>`}${stage}`,
    );
    this.draw();
  }

  /** The sheet anew, in the room that the stage has now. */
  draw(): void {
    this.#staged?.end();
    this.#staged = null;
    const { job, layout } = this.view;
    const reason = reasonForNoSheet(job, layout);
    const shown = this.#facesOf(this.#sheet);
    if (!job || !layout || reason || !shown.length) {
      const message = reason ?? t('impose.preview.noBack');
      this.#stage.replaceChildren(build(html`<div class="empty"><span>${message}</span></div>`));
      this.#zoom.show([]);
      return;
    }
    if (!this.#stage.clientWidth) return; // Another tab is in front; coming back, this one is drawn anew.
    const faces = this.#buildFaces(layout, shown);
    const row = build(html`<div class="imp-faces"></div>`);
    row.append(...faces.map(({ el }) => el));
    this.#stage.replaceChildren(row);
    this.#zoom.show(faces);
    if (this.view.isStopped) {
      void drawProblems(job.srcPath, `src-${job.updatedAt}`, faces);
    } else if (job.result?.output) {
      const output = { path: job.result.output, at: job.result.at };
      this.#staged = new StagedSheet(output, faces, this.#pictures, this.#zoom);
      void this.#staged.draw(this.#facesOf(this.#sheet + this.#direction));
    }
  }

  get #stage(): HTMLElement {
    return this.#column.querySelector('.imp-stage')!;
  }

  get #sheet(): number {
    return this.view.sheetNo ?? 1;
  }

  /** Places in the layout. A stopped job shows both sides of its sheets. */
  #facesOf(sheet: number): number[] {
    const { isStopped, layout } = this.view;
    const isShown = (side: string) => isStopped || this.#sides === 'both' || this.#sides === side;
    return layout?.sheets.flatMap(({ index, side }, at) => (index === sheet && isShown(side) ? at : [])) ?? [];
  }

  #buildFaces(layout: ImposeLayout, indexes: readonly number[]): BuiltFace[] {
    const stopped = this.view.isStopped;
    const bounds = indexes.map((index) => faceBounds(layout, layout.sheets[index]!));
    const { clientWidth, clientHeight } = this.#stage;
    const [width, height] = [clientWidth - MARGIN_PX.x - GAP_PX * (bounds.length - 1), clientHeight - MARGIN_PX.y];
    const k = Math.max(
      SMALLEST_SCALE,
      Math.min(width / bounds.reduce((sum, { w }) => sum + w, 0), height / Math.max(...bounds.map(({ h }) => h))),
    );
    return indexes.map((index) =>
      buildFace(layout, index, {
        k,
        caption: captionOf(layout, index, stopped),
        stopped,
        showLabels: this.#showLabels,
      }),
    );
  }

  #click(target: HTMLElement): void {
    const { sheet, sides } = target.closest<HTMLElement>('[data-sheet], [data-sides]')?.dataset ?? {};
    if (sheet) this.#goTo(Number(sheet));
    if (sides) {
      this.#sides = sides as Sides;
      this.render();
    }
    if (target.id === 'imposeFit') this.#zoom.zoomTo(1);
  }

  /** Zoom and pan stay, so that one spot can be compared from sheet to sheet. */
  #goTo(wanted: number): void {
    const sheet = Math.max(1, Math.min(wanted, this.view.layout?.stats.sheets ?? 1));
    if (sheet === this.#sheet) return;
    this.#direction = Math.sign(sheet - this.#sheet);
    this.view.sheetNo = sheet;
    this.render();
  }

  #respondToZoom(): void {
    const { isFit, look } = this.#zoom;
    this.#stage.classList.toggle('can-pan', !isFit);
    const label = this.#column.querySelector('#imposeZoom');
    const fit = this.#column.querySelector<HTMLButtonElement>('#imposeFit');
    if (label) label.textContent = `${Math.round(look.zoom * 100)}%`;
    if (fit) fit.disabled = isFit;
    this.#staged?.sharpenSoon();
  }
}

/** The earlier result can be looked at until the new one is there. */
function isImposedAgain(job: ImposeJob | null, layout: ImposeLayout | null): boolean {
  const isWaiting = job?.status === 'queued' || job?.status === 'running';
  return isWaiting && Boolean(job.result?.output && layout?.sheets.length);
}

/** Null: there are sheets. */
function reasonForNoSheet(job: ImposeJob | null, layout: ImposeLayout | null): string | null {
  if (!job) return t('impose.preview.empty');
  const { auto, status } = job;
  if (auto?.copy) return t('impose.auto.copyPreview', { kind: autoKindName(auto.kind) });
  if (isImposedAgain(job, layout)) return null;
  if (status === 'queued' || status === 'running') return t(`impose.preview.${status}`);
  if (status === 'failed') return t('impose.preview.failedJob');
  if (layout?.sheets.length) return null;
  return t(status === 'stopped' ? 'impose.preview.stoppedNoLayout' : 'impose.preview.noOutput');
}

/** "Sheet 3 · front (odd pages)" */
function captionOf({ sheets, method }: ImposeLayout, index: number, stopped: boolean): string {
  const { index: n, side } = sheets[index]!;
  const caption = t(`impose.preview.${side}`, { n });
  const pages = side === 'front' ? 'oddPages' : 'evenPages';
  return method === 'perfect' && !stopped ? `${caption} (${t(`impose.preview.${pages}`)})` : caption;
}

function legendOf({ method, flip_axis }: ImposeLayout): string {
  const axis = flip_axis === 'horizontal' ? 'horizontal' : 'vertical';
  return [t(`impose.preview.legend.${method}`), t(`impose.preview.legendAxis.${axis}`)].join(' · ');
}
