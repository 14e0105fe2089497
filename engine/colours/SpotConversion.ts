import { readInk } from '../inspect/inks.ts';
import { findOverprints } from '../inspect/spotRisk.ts';
import { count } from '../inspect/Usage.ts';
import { dropEntries } from '../pdf/dictionaries.ts';
import type * as mupdf from '../pdf/mupdf.ts';
import { entriesOf, identityOf, pagesOf, resourcesWithin } from '../pdf/objects.ts';
import { editContents, type Piece } from '../rewrite/editContents.ts';
import type { LaterContents } from '../rewrite/Revisions.ts';
import { convertImage, type Refuse } from './pictures.ts';
import { BEGINNING, type PaintState, SpotPiece } from './SpotPiece.ts';
import type { SpotPlan } from './SpotPlan.ts';
import { SpotSpace } from './SpotSpace.ts';
import { convertShading } from './shadings.ts';

/** In per cent. */
const ROUNDING = 2;

/** Turns the spot colours of one document into process colours, in all that its pages draw. */
export class SpotConversion {
  readonly pdf: mupdf.PDFDocument;
  images = 0;
  shadings = 0;
  /** Places where each ink was printed. */
  readonly uses = new Map<string, number>();
  /** What each ink has become, in per cent. */
  readonly solids = new Map<string, number[]>();
  readonly warnings = new Set<string>();
  readonly #plan: SpotPlan;
  readonly #later: LaterContents;
  readonly #spaces = new Map<string, SpotSpace | undefined>();
  /** The former spaces of pictures and gradients. */
  readonly #converted = new Map<number, SpotSpace>();
  readonly #states = new Map<string, mupdf.PDFObject>();
  /** What forms go on with, by their numbers. */
  readonly #passed = new Map<number, PaintState>();
  /** Pages and forms, and what they drew with before they had names of their own. */
  readonly #holders: mupdf.PDFObject[] = [];
  #patternSpace: mupdf.PDFObject | undefined;
  #overprints: ReadonlySet<string> = new Set();

  constructor(pdf: mupdf.PDFDocument, plan: SpotPlan, later: LaterContents) {
    this.pdf = pdf;
    this.#plan = plan;
    this.#later = later;
  }

  /** Answers the pages, counted from 1, that show something converted. */
  run(onPage: (done: number, total: number) => void): number[] {
    this.#overprints = findOverprints(pagesOf(this.pdf).filter(hasOverprints));
    const pages = editContents(this.pdf, (piece) => this.#edit(piece), onPage);
    for (const holder of this.#holders) this.#dropSpaces(holder);
    return pages;
  }

  /** Nothing for a space that stays. */
  spaceOf(object: mupdf.PDFObject): SpotSpace | undefined {
    if (!object.isArray()) return undefined;
    const key = object.isIndirect() ? String(object.asIndirect()) : object.toString(true, true);
    if (this.#spaces.has(key)) return this.#spaces.get(key);
    const space = this.#plan.converts(readInk(object).spots) ? new SpotSpace(this.pdf, object) : undefined;
    this.#spaces.set(key, space);
    if (space) this.#unlessDamaged(space, () => this.#noteSolids(space));
    return space;
  }

  /** The library tells by plain errors what it can't read. */
  #unlessDamaged(space: SpotSpace, work: () => void): void {
    try {
      work();
    } catch (error) {
      if ((error as Error).name !== 'Error') throw error;
      this.refuse(space, '색 정의나 그림을 읽을 수 없음');
    }
  }

  #noteSolids(space: SpotSpace): void {
    for (const ink of space.inks.filter(Boolean)) {
      const solid = space.solidOf(ink);
      const known = this.solids.get(ink);
      if (!known) this.solids.set(ink, solid);
      else if (known.some((amount, at) => Math.abs(amount - solid[at]!) > ROUNDING)) {
        this.warnings.add(`${ink}: 파일 안에서 색 정의가 서로 다름`);
      }
    }
  }

  countUse({ inks }: SpotSpace): void {
    for (const ink of inks) if (ink) count(this.uses, ink);
  }

  refuse({ inks }: SpotSpace, reason: string): never {
    this.#plan.skip(inks, reason);
    throw new Error(`${inks} should have stayed`);
  }

  /** Answers the space that the picture had. */
  convertImage(image: mupdf.PDFObject): SpotSpace | undefined {
    return this.#convertOnce(image, (space, refuse) => {
      convertImage(this.pdf, image, space, this.#later, refuse);
      this.images++;
    });
  }

  /** Answers the space that the gradient had. */
  convertShading(shading: mupdf.PDFObject): SpotSpace | undefined {
    return this.#convertOnce(shading, (space, refuse) => {
      convertShading(this.pdf, shading, space, refuse);
      this.shadings++;
    });
  }

  #convertOnce(object: mupdf.PDFObject, convert: (space: SpotSpace, refuse: Refuse) => void): SpotSpace | undefined {
    if (!object.isDictionary() && !object.isStream()) return undefined;
    const number = identityOf(object);
    let space = this.#converted.get(number);
    if (!space) {
      const found = this.spaceOf(object.get('ColorSpace'));
      if (!found) return undefined;
      this.#unlessDamaged(found, () => convert(found, (reason) => this.refuse(found, reason)));
      this.#converted.set(number, (space = found));
    }
    this.countUse(space);
    return space;
  }

  /** Whether a process colour overprints spot colours there. */
  liesOnSpots(piece: mupdf.PDFObject, start: number): boolean {
    return this.#overprints.has(`${piece.asIndirect()} ${start}`);
  }

  passState(form: mupdf.PDFObject, state: PaintState): void {
    const number = form.asIndirect();
    if (!this.#passed.has(number)) this.#passed.set(number, { ...state });
  }

  stateOf(settings: object): mupdf.PDFObject {
    const key = JSON.stringify(settings);
    let state = this.#states.get(key);
    if (!state) this.#states.set(key, (state = this.pdf.addObject({ Type: 'ExtGState', ...settings })));
    return state;
  }

  /** For patterns that are painted in a colour given from outside. */
  get patternSpace(): mupdf.PDFObject {
    this.#patternSpace ??= this.pdf.addObject(['Pattern', 'DeviceCMYK']);
    return this.#patternSpace;
  }

  #edit(piece: Piece): Uint8Array | undefined {
    const { kind, object, resources } = piece;
    if (kind === 'softmask') return undefined; // It leaves no ink, whatever its colours are.
    this.#holders.push(resources, object);
    const start = kind === 'form' ? this.#passed.get(object.asIndirect()) : undefined;
    return new SpotPiece(this, piece, start ?? BEGINNING).run();
  }

  /** Presses look there for the inks that a file needs. */
  #dropSpaces(holder: mupdf.PDFObject): void {
    if (!holder.isDictionary() && !holder.isStream()) return;
    const spaces = (holder.get('Resources').isNull() ? holder : holder.get('Resources')).get('ColorSpace');
    dropEntries(spaces, (space) => this.spaceOf(space) !== undefined);
  }
}

function hasOverprints(page: mupdf.PDFObject): boolean {
  const states = [...resourcesWithin(page)].flatMap((resources) => entriesOf(resources.get('ExtGState')));
  return states.some((state) => state.get('OP').asBoolean() || state.get('op').asBoolean());
}
