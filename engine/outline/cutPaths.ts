import { type Operation, readOperations } from '../pdf/contentStream.ts';
import * as mupdf from '../pdf/mupdf.ts';
import { readContent } from '../pdf/pageContent.ts';
import type { PdfValue } from '../pdf/values.ts';
import { type Curve, endOf, type Piece, transformed } from './curves.ts';

/** What a page draws on the wanted layers or in the wanted inks. */
export interface CutPaths {
  /** In points from the upper left corner of the page as readers show it. */
  curves: Curve[];
  /** Something is drawn there, if only a picture. */
  isThere: boolean;
}

/** `names` are names of layers or spot colours; either holds the cut line, since tools that rewrite files drop layers. */
export function readCutPaths(page: mupdf.PDFPage, names: readonly string[]): CutPaths {
  const [left, top] = page.getBounds();
  const toView = mupdf.Matrix.concat(page.getTransform(), mupdf.Matrix.translate(-left, -top));
  const object = page.getObject();
  const reader = new CutPathReader(new Set(names.map(comparable)));
  reader.read(readContent(object.get('Contents')), object.getInheritable('Resources'), {
    matrix: toView,
    inks: NO_INKS,
  });
  return reader;
}

/** Korean letters come composed or in parts, as the system that a file was drawn on spells them. */
const comparable = (name: string) => name.normalize('NFC').trim().toLowerCase();

/** Whether lines and areas are now drawn in a wanted ink. */
interface Inks {
  readonly stroke: boolean;
  readonly fill: boolean;
}

interface GraphicsState {
  matrix: mupdf.Matrix;
  inks: Inks;
}

const NO_INKS: Inks = { stroke: false, fill: false };
const DEEPEST_FORM = 30;

class CutPathReader implements CutPaths {
  readonly curves: Curve[] = [];
  isThere = false;
  readonly #names: ReadonlySet<string>;
  /** How many of the open layers and forms are wanted ones. */
  #wantedLayers = 0;
  #depth = 0;
  /** Forms without a cut line, by their object number: symbols and patterns may repeat one a thousand times. */
  readonly #irrelevant = new Set<number>();

  constructor(names: ReadonlySet<string>) {
    this.#names = names;
  }

  read(content: Uint8Array, resources: mupdf.PDFObject, start: GraphicsState): void {
    let state = start;
    const saved: GraphicsState[] = [];
    const layers: boolean[] = [];
    const path = new PathBuilder();
    const paint = (isWanted: boolean, isFilled: boolean) => {
      if (this.#wantedLayers || isWanted) {
        this.isThere = true;
        for (const curve of path.finish(isFilled)) this.curves.push(transformed(curve, state.matrix));
      }
      path.clear();
    };
    for (const operation of readOperations(content)) {
      const { operator } = operation;
      switch (operator) {
        case 'q':
          saved.push(state);
          break;
        case 'Q':
          state = saved.pop() ?? state;
          break;
        case 'cm':
          state = { ...state, matrix: mupdf.Matrix.concat(numbersOf(operation) as mupdf.Matrix, state.matrix) };
          break;
        case 'CS':
        case 'cs': {
          const isWanted = this.#isWantedInk(resources.get('ColorSpace', nameOf(operation.operands[0])));
          state = { ...state, inks: { ...state.inks, [operator === 'CS' ? 'stroke' : 'fill']: isWanted } };
          break;
        }
        case 'G':
        case 'RG':
        case 'K':
          state = { ...state, inks: { ...state.inks, stroke: false } };
          break;
        case 'g':
        case 'rg':
        case 'k':
          state = { ...state, inks: { ...state.inks, fill: false } };
          break;
        case 'BMC':
          layers.push(false);
          break;
        case 'BDC': {
          const [tag, properties] = operation.operands;
          const isWanted = tag === '/OC' && this.#isWantedLayer(resources.get('Properties', nameOf(properties)));
          layers.push(isWanted);
          if (isWanted) this.#wantedLayers++;
          break;
        }
        case 'EMC':
          if (layers.pop()) this.#wantedLayers--;
          break;
        case 'Do':
          this.#readForm(resources.get('XObject', nameOf(operation.operands[0])), resources, state);
          break;
        case 'BI':
        case 'Tj':
        case 'TJ':
        case 'sh':
          if (this.#wantedLayers) this.isThere = true;
          break;
        case 'n':
          path.clear();
          break;
        case 's':
          path.close();
          paint(state.inks.stroke, false);
          break;
        case 'S':
          paint(state.inks.stroke, false);
          break;
        case 'f':
        case 'F':
        case 'f*':
          paint(state.inks.fill, true);
          break;
        case 'B':
        case 'B*':
        case 'b':
        case 'b*':
          paint(state.inks.stroke || state.inks.fill, true);
          break;
        default:
          if (this.#wantedLayers || state.inks.stroke || state.inks.fill) path.add(operation);
      }
    }
    // A layer that a page leaves open ends with it.
    for (const isWanted of layers) if (isWanted) this.#wantedLayers--;
  }

  #readForm(form: mupdf.PDFObject, outerResources: mupdf.PDFObject, state: GraphicsState): void {
    const isWanted = this.#isWantedLayer(form.get('OC'));
    if (isWanted) this.#wantedLayers++;
    if (this.#wantedLayers) this.isThere = true;
    const number = form.isIndirect() ? form.asIndirect() : 0;
    if (isForm(form) && this.#depth < DEEPEST_FORM && !this.#irrelevant.has(number)) {
      const hadNothing = !this.isThere;
      const own = form.get('Resources');
      const matrix = form.get('Matrix');
      this.#depth++;
      this.read(readContent(form), own.isDictionary() ? own : outerResources, {
        ...state,
        matrix: matrix.isArray() ? mupdf.Matrix.concat(matrix.asJS() as mupdf.Matrix, state.matrix) : state.matrix,
      });
      this.#depth--;
      if (hadNothing && !this.isThere && state.inks === NO_INKS) this.#irrelevant.add(number);
    }
    if (isWanted) this.#wantedLayers--;
  }

  /** A group of a document's layers, or a rule that names several. */
  #isWantedLayer(layer: mupdf.PDFObject): boolean {
    if (!layer.isDictionary()) return false;
    const name = layer.get('Name');
    if (name.isString()) return this.#names.has(comparable(name.asString()));
    return listOf(layer.get('OCGs')).some((one) => this.#isWantedLayer(one));
  }

  #isWantedInk(space: mupdf.PDFObject): boolean {
    if (!space.isArray()) return false;
    const inks = space.get(1);
    return listOf(inks).some((ink) => ink.isName() && this.#names.has(comparable(ink.asName())));
  }
}

const numbersOf = (operation: Operation) => operation.operands.filter((value) => typeof value === 'number');
const nameOf = (value: PdfValue | undefined) => (typeof value === 'string' ? value.slice(1) : '');

const isForm = (object: mupdf.PDFObject) => object.isStream() && object.get('Subtype').toString() === '/Form';

function listOf(object: mupdf.PDFObject): mupdf.PDFObject[] {
  return object.isArray() ? Array.from({ length: object.length }, (_, index) => object.get(index)) : [object];
}

class PathBuilder {
  #curves: Curve[] = [];

  add(operation: Operation): void {
    switch (operation.operator) {
      case 'm': {
        const [x = 0, y = 0] = numbersOf(operation);
        this.#begin(x, y);
        break;
      }
      case 're': {
        const [x = 0, y = 0, width = 0, height = 0] = numbersOf(operation);
        this.#begin(x, y);
        this.#draw([x + width, y], [x + width, y + height], [x, y + height]);
        this.close();
        break;
      }
      case 'l':
      case 'c':
        this.#draw(numbersOf(operation) as Piece);
        break;
      case 'v':
        this.#draw([...this.#position(), ...(numbersOf(operation) as [number, number, number, number])]);
        break;
      case 'y': {
        const [x1 = 0, y1 = 0, x = 0, y = 0] = numbersOf(operation);
        this.#draw([x1, y1, x, y, x, y]);
        break;
      }
      case 'h':
        this.close();
    }
  }

  close(): void {
    const curve = this.#curves.at(-1);
    if (curve) curve.closed = true;
  }

  /** Areas are closed whether or not their outline is. */
  finish(isFilled: boolean): Curve[] {
    const drawn = this.#curves.filter(({ pieces }) => pieces.length);
    return isFilled ? drawn.map((curve) => ({ ...curve, closed: true })) : drawn;
  }

  clear(): void {
    this.#curves = [];
  }

  #begin(x: number, y: number): void {
    this.#curves.push({ start: [x, y], pieces: [], closed: false });
  }

  #draw(...pieces: Piece[]): void {
    const curve = this.#curves.at(-1);
    // A line after a closed one starts where that one did.
    if (curve?.closed) this.#begin(...curve.start);
    this.#curves.at(-1)?.pieces.push(...pieces);
  }

  #position(): [x: number, y: number] {
    const curve = this.#curves.at(-1);
    const last = curve?.closed ? undefined : curve?.pieces.at(-1);
    return last ? endOf(last) : (curve?.start ?? [0, 0]);
  }
}
