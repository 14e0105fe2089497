import type { Area } from '../../../../../../shared/impose/imposeCommand.ts';
import { SerialQueue } from '../../../../../../shared/serial.ts';
import { t } from '../../../../../i18nRenderer.ts';
import { build, html } from '../../../../../widgets/markup.ts';
import type { BuiltFace } from '../../preview/buildFace.ts';
import { type Motif, type Output, type OutputPictures, type Picture, partOfFace, wholeFace } from './OutputPictures.ts';
import type { SheetZoom } from './SheetZoom.ts';

/** Zoom and pan have to rest for as long before what they show is drawn sharply, */
const SHARPEN_DELAY_MS = 200;
/** and a sheet, before the next one is drawn. */
const AHEAD_DELAY_MS = 150;

/** Of sheets that are only flipped through, nothing is drawn: each waits here until the one before has given way. */
const turns = new SerialQueue();
const turnsAhead = new SerialQueue();

/** The faces of an imposed sheet on the stage, from white paper to sharp pictures. */
export class StagedSheet {
  /** Other faces have taken their place. */
  #isOver = false;
  #sharpenTimer: ReturnType<typeof setTimeout> | undefined;
  #aheadTimer: ReturnType<typeof setTimeout> | undefined;

  constructor(
    private readonly output: Output,
    private readonly faces: readonly BuiltFace[],
    private readonly pictures: OutputPictures,
    private readonly zoom: SheetZoom,
  ) {}

  end(): void {
    this.#isOver = true;
    clearTimeout(this.#sharpenTimer);
    clearTimeout(this.#aheadTimer);
  }

  /** Then draws the sheet that probably comes next, while nobody waits for it. */
  async draw(nextFaces: readonly number[]): Promise<void> {
    this.pictures.keepDecoded(this.output, this.faces);
    for (const { sheet } of this.faces) sheet.classList.add('loading');
    for (const face of this.faces) {
      const whole = wholeFace(this.output, face);
      const drawInTurn = () => turns.run(() => (this.#isOver ? null : this.pictures.take(whole)));
      const picture = await (this.pictures.known(whole) ?? drawInTurn());
      if (this.#isOver) return;
      face.sheet.classList.remove('loading');
      if (picture) face.pictures.prepend(picture);
      else if (this.pictures.isEndless(this.output)) face.pictures.append(undrawnNote());
    }
    await this.#sharpen((part) => this.pictures.known(part));
    if (this.#isOver) return;
    this.sharpenSoon();
    this.#aheadTimer = setTimeout(() => this.#drawAhead(nextFaces), AHEAD_DELAY_MS);
  }

  /** Until then the whole faces are shown magnified. */
  sharpenSoon(): void {
    clearTimeout(this.#sharpenTimer);
    const sharpen = () => (this.#isOver ? undefined : this.#sharpen((part) => this.pictures.take(part)));
    this.#sharpenTimer = setTimeout(() => turns.run(sharpen), SHARPEN_DELAY_MS);
  }

  async #sharpen(take: (part: Motif) => Picture | undefined): Promise<void> {
    const { look, isFit } = this.zoom;
    for (const face of this.faces) {
      const region = isFit ? null : this.zoom.visibleRegion(face);
      // What is seen no more is drawn to its end all the same: cut short, its page would be read anew the next time.
      const picture = region && (await take(partOfFace(this.output, face, region, look.zoom)));
      if (this.#isOver || look !== this.zoom.look) return;
      if (picture || !region) showPart(face, picture, region);
    }
  }

  #drawAhead(indexes: readonly number[]): void {
    if (indexes.length !== this.faces.length) return;
    // All sheets of a book have one size.
    const next = this.faces.map((face, at) => ({ ...face, index: indexes[at]! }));
    for (const face of next) {
      void turnsAhead.run(async () => {
        await this.pictures.take(wholeFace(this.output, face));
        const region = this.zoom.isFit ? null : this.zoom.visibleRegion(face);
        if (region) await this.pictures.take(partOfFace(this.output, face, region, this.zoom.look.zoom));
        else if (!this.#isOver) this.pictures.keepDecoded(this.output, this.faces);
      });
    }
  }
}

/** White paper would look like an empty sheet. */
const undrawnNote = () => build(html`<p class="imp-undrawn">${t('impose.preview.endless')}</p>`);

/** Lies on the picture of the whole face; null takes it away. */
function showPart({ pictures }: BuiltFace, part: HTMLElement | null | undefined, region: Area | null): void {
  const before = pictures.querySelector('.imp-tile');
  if (before === part) return;
  before?.remove();
  if (!part || !region) return;
  const { x, y, w, h } = region;
  part.className = 'imp-tile';
  part.style.cssText = `left: ${x}px; top: ${y}px; width: ${w}px; height: ${h}px`;
  pictures.append(part);
}
