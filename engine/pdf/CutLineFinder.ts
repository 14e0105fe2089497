import { toPolygon } from '../../app/shared/geometry/path.ts';
import { getPolygonBounds } from '../../app/shared/geometry/polygon.ts';
import { applyEdits, type Edit, type Operation, readOperations } from './contentStream.ts';
import type { Curve } from './curves.ts';
import { type CutLine, comparable, FORMER_NAMES, formerNames, moved, type Pen } from './cutLines.ts';
import { GraphicsState, type Inks, operatorsFor, START, type State } from './GraphicsState.ts';
import * as mupdf from './mupdf.ts';
import { entriesOf, isForm, isSpotColor } from './objects.ts';
import { PathBuilder } from './PathBuilder.ts';
import { readContent } from './pageContent.ts';
import { SHOWS_TEXT } from './textModes.ts';
import { type PdfValue, writeNumbers } from './values.ts';

export interface CutContent {
  lines: CutLine[];
  /** Something is drawn on the wanted layers or in the wanted inks, if only a picture. */
  isThere: boolean;
  /** Something else is drawn as well. */
  isArtwork: boolean;
  /** The content without all that; nothing when there is no such thing. */
  rest?: Uint8Array;
}

/** An ink or the lack of a special one. */
interface Ink {
  readonly names: readonly string[];
  readonly isCut: boolean;
  /** The inks that can be mixed here, a cut line's among them. */
  readonly mixture?: readonly string[];
}

interface OpenLayer {
  readonly names: readonly string[];
  readonly isCut: boolean;
  /** No layer, but a note of what the lines in it were called before all got one ink. */
  readonly isNote?: boolean;
}

const PLAIN: Ink = { names: [], isCut: false };
const BEGINNING: State<Ink> = { ...START, stroke: PLAIN, fill: PLAIN };
const NO_LINE: Pen = { width: 0, dashes: [], dashStart: 0 };
const OPERATORS = operatorsFor(
  ['matrix', 'fill', 'stroke', 'lineWidth', 'dashes', 'textMode'],
  [...'m l c v y re h W W* n f F f* S s B B* b b* BMC BDC EMC Do BI sh'.split(' '), ...SHOWS_TEXT],
);
const DEEPEST_FORM = 30;

/**
 * Text that leaves no ink but keeps its place on the line: an outline that begins in the gap of its dashes. There is a
 * mode for invisible text, but Ghostscript 10 sets what follows on top of it.
 */
const UNSEEN_TEXT = '1 Tr [1 1000000] 2 d';

/** What is left to paint when the line, or the area, of an operation that paints both is taken away. */
const FILL_ALONE: Record<string, string> = { B: 'f', b: 'f', 'B*': 'f*', 'b*': 'f*' };
const STROKE_ALONE: Record<string, string> = { B: 'S', b: 's', 'B*': 'S', 'b*': 's' };

/** The mode of text that is left when its lines, its areas, or both are taken away; above 3 it clips as well. */
function textModeWithout(mode: number, stroke: boolean, fill: boolean): number {
  const strokes = !stroke && (mode % 4 === 1 || mode % 4 === 2);
  const fills = !fill && (mode % 4) % 2 === 0;
  return (mode & 4) + (fills ? (strokes ? 2 : 0) : strokes ? 1 : 3);
}

/**
 * Tells the cut lines of one document from its artwork. They are drawn on a layer or in a spot colour with one of the
 * given names; either will do, since tools that rewrite files drop layers.
 */
export class CutLineFinder {
  readonly #names: ReadonlySet<string>;
  /** A form is read once, however often it is drawn. */
  readonly #forms = new Map<string, CutContent>();
  readonly #restOfForms = new Map<number, Uint8Array | undefined>();
  readonly #inks: Inks<Ink> = {
    of: () => PLAIN,
    in: (space) => this.#ink(space),
    mixed: (ink, operation) => this.#mixed(ink, operation),
  };
  #depth = 0;

  constructor(names: Iterable<string>) {
    this.#names = new Set(Array.from(names, comparable));
  }

  isCutName(name: string): boolean {
    return this.#names.has(comparable(name));
  }

  readPage(page: mupdf.PDFPage): CutContent {
    const [left, top, right, bottom] = page.getBounds();
    const toView = mupdf.Matrix.concat(page.getTransform(), mupdf.Matrix.translate(-left, -top));
    const object = page.getObject();
    const found = this.#read(readContent(object.get('Contents')), object.getInheritable('Resources'), BEGINNING, false);
    const lines = found.lines.map((line) => moved(line, toView));
    return { ...found, lines: lines.filter(({ curve }) => reachesInto(curve, right - left, bottom - top)) };
  }

  /** The content without cut lines of a form that pages read before have drawn; nothing when it had none. */
  restOfForm(number: number): Uint8Array | undefined {
    return this.#restOfForms.get(number);
  }

  #read(content: Uint8Array, resources: mupdf.PDFObject, start: State<Ink>, isOnCutLayer: boolean): CutContent {
    const lines: CutLine[] = [];
    const edits: Edit[] = [];
    let isThere = false;
    let isArtwork = false;
    const state = new GraphicsState(resources, start, { inks: this.#inks });
    const layers: OpenLayer[] = [];
    let cutLayers = isOnCutLayer ? 1 : 0;
    const path = new PathBuilder();

    const named = (kind: string, value: PdfValue | undefined) =>
      resources.isDictionary() ? resources.get(kind, nameOf(value)) : resources;
    const layerNames = () => layers.flatMap(({ names }) => names);
    const leaveOut = ({ start: from, end: to }: Operation, text = '') => void edits.push({ from, to, text });
    const paint = (operation: Operation, strokes: boolean, fills: boolean) => {
      const { stroke, fill, matrix } = state.now;
      const isCutStroke = strokes && (cutLayers > 0 || stroke.isCut);
      const isCutFill = fills && (cutLayers > 0 || fill.isCut);
      isArtwork ||= strokes !== isCutStroke || fills !== isCutFill;
      if (isCutStroke || isCutFill) {
        isThere = true;
        const pen = isCutStroke ? penOf(state.now) : NO_LINE;
        const former = layers.findLast(({ isNote }) => isNote)?.names;
        const names = former ?? [...(isCutStroke ? stroke : fill).names, ...layerNames()];
        for (const curve of path.finish(fills)) lines.push(moved({ curve, pen, names }, matrix));

        const { operator } = operation;
        const remaining = isCutStroke === isCutFill ? undefined : (isCutStroke ? FILL_ALONE : STROKE_ALONE)[operator];
        if (remaining) leaveOut(operation, remaining);
        else if (path.clips || path.start < 0) leaveOut(operation, 'n');
        else edits.push({ from: path.start, to: operation.end, text: '' });
      }
      path.clear();
    };

    for (const operation of readOperations(content, OPERATORS)) {
      const { operator } = operation;
      switch (operator) {
        case 'BMC':
          layers.push({ names: [], isCut: false });
          break;
        case 'BDC': {
          const [tag, properties] = operation.operands;
          const layer =
            tag === '/OC'
              ? this.#layer(named('Properties', properties))
              : { names: formerNames(operation.operands), isCut: false, isNote: tag === FORMER_NAMES };
          layers.push(layer);
          if (layer.isCut) {
            cutLayers++;
            leaveOut(operation);
          }
          break;
        }
        case 'EMC':
          if (layers.pop()?.isCut) {
            cutLayers--;
            leaveOut(operation);
          }
          break;
        case 'Do': {
          const object = named('XObject', operation.operands[0]);
          if (object.isNull()) break;
          const isCut = cutLayers > 0 || this.#layer(object.get('OC')).isCut;
          if (isCut) {
            isThere = true;
            leaveOut(operation);
          }
          const found = this.#readForm(object, resources, state.now, isCut);
          isThere ||= found.isThere;
          isArtwork ||= found.isArtwork;
          if (!isCut && found.rest && !found.isArtwork) leaveOut(operation);
          for (const line of found.lines) {
            lines.push(moved({ ...line, names: [...line.names, ...layerNames()] }, state.now.matrix));
          }
          break;
        }
        case 'BI':
        case 'sh':
          if (cutLayers) {
            isThere = true;
            leaveOut(operation);
          } else {
            isArtwork = true;
          }
          break;
        case 'Tj':
        case 'TJ':
        case "'":
        case '"': {
          if (cutLayers) isThere = true;
          const { stroke, fill, dashes, dashStart, textMode } = state.now;
          const remaining = textModeWithout(textMode, cutLayers > 0 || stroke.isCut, cutLayers > 0 || fill.isCut);
          isArtwork ||= remaining % 4 !== 3;
          if (remaining === textMode) break;
          const isUnseen = remaining === 3;
          const formerDashes = isUnseen ? ` [${writeNumbers(...dashes)}] ${writeNumbers(dashStart)} d` : '';
          const { start: from, end: to } = operation;
          edits.push({ from, to: from, text: `${isUnseen ? UNSEEN_TEXT : `${remaining} Tr`} ` });
          edits.push({ from: to, to, text: `${textMode} Tr${formerDashes}` });
          break;
        }
        case 'n':
          path.clear();
          break;
        case 's':
          path.close();
          paint(operation, true, false);
          break;
        case 'S':
          paint(operation, true, false);
          break;
        case 'f':
        case 'F':
        case 'f*':
          paint(operation, false, true);
          break;
        case 'B':
        case 'B*':
        case 'b':
        case 'b*':
          paint(operation, true, true);
          break;
        case 'm':
        case 'l':
        case 'c':
        case 'v':
        case 'y':
        case 're':
        case 'h':
        case 'W':
        case 'W*':
          if (cutLayers || state.now.stroke.isCut || state.now.fill.isCut) path.add(operation);
          break;
        default:
          state.apply(operation);
      }
    }
    return { lines, isThere, isArtwork, ...(edits.length && { rest: applyEdits(content, edits) }) };
  }

  /** Its lines are measured where the form is drawn, before the matrix that holds there. */
  #readForm(form: mupdf.PDFObject, outerResources: mupdf.PDFObject, state: State<Ink>, isCut: boolean): CutContent {
    if (!isForm(form) || this.#depth >= DEEPEST_FORM) return { lines: [], isThere: false, isArtwork: !isCut };
    const number = form.isIndirect() ? form.asIndirect() : 0;
    const { stroke, fill, textMode } = state;
    const key = JSON.stringify([number, isCut, stroke, fill, penOf(state), textMode]);
    let found = number ? this.#forms.get(key) : undefined;
    if (!found) {
      const own = form.get('Resources');
      const matrix = form.get('Matrix');
      const inner = { ...state, matrix: matrix.isArray() ? (matrix.asJS() as mupdf.Matrix) : START.matrix };
      this.#depth++;
      found = this.#read(readContent(form), own.isDictionary() ? own : outerResources, inner, isCut);
      this.#depth--;
      this.#forms.set(key, found);
      // The same form may be artwork in one place and a cut line in another, which has set the ink for it.
      const isInCutInk = stroke.isCut || fill.isCut;
      if (!isCut && (!isInCutInk || !this.#restOfForms.has(number))) this.#restOfForms.set(number, found.rest);
    }
    return found;
  }

  /** A group of a document's layers, or a rule that names several. */
  #layer(layer: mupdf.PDFObject): OpenLayer {
    if (!layer.isDictionary()) return { names: [], isCut: false };
    const name = layer.get('Name');
    const names = name.isString()
      ? [comparable(name.asString())]
      : oneOrMore(layer.get('OCGs')).flatMap((one) => this.#layer(one).names);
    return { names, isCut: this.#isCut(names) };
  }

  #ink(space: mupdf.PDFObject): Ink {
    if (!isSpotColor(space)) return PLAIN;
    const names = oneOrMore(space.get(1)).map((ink) => (ink.isName() ? comparable(ink.asName()) : ''));
    const isCut = this.#isCut(names);
    return { names, isCut, ...(isCut && names.length > 1 && { mixture: names }) };
  }

  /** Some programs name every ink of the document for each colour, and those that it does without get a 0. */
  #mixed(ink: Ink, operation: Operation): Ink {
    if (!ink.mixture) return ink;
    const amounts = operation.numbers;
    const names = ink.mixture.filter((_, at) => amounts[at]! > 0);
    return { ...ink, names, isCut: this.#isCut(names) };
  }

  #isCut(names: readonly string[]): boolean {
    return names.some((name) => this.#names.has(name));
  }
}

const penOf = ({ lineWidth, dashes, dashStart }: State<Ink>): Pen => ({ width: lineWidth, dashes, dashStart });
const nameOf = (value: PdfValue | undefined) => (typeof value === 'string' ? value.slice(1) : '');

const oneOrMore = (value: mupdf.PDFObject) => (value.isArray() ? entriesOf(value) : [value]);

/** Cropping a page only hides what lies beside it: the other parts of a sheet may still be there. */
function reachesInto({ start, pieces, closed }: Curve, width: number, height: number): boolean {
  if (!closed) return true; // It may be one side of a shape that does.
  const { minX, minY, maxX, maxY } = getPolygonBounds(toPolygon(Float64Array.from([start, ...pieces].flat()), 1));
  return minX < width && maxX > 0 && minY < height && maxY > 0;
}
