import type { Finding } from '../../app/shared/intake/inspectCommand.ts';
import { type Operation, readOperations } from '../pdf/contentStream.ts';
import * as mupdf from '../pdf/mupdf.ts';
import { entriesOf, isForm, rectangle, resourceNamed } from '../pdf/objects.ts';
import { contentStreams, joinContents } from '../pdf/pageContent.ts';
import type { PdfValue } from '../pdf/values.ts';
import { isFinishing } from './colors.ts';
import { type Effects, effectsIn } from './effects.ts';
import { type Ink, PROCESS, readInk } from './inks.ts';
import { unpack } from './unpack.ts';

/**
 * Spot colours that mix with what lies above or below them: by a blend mode, or because they overprint. Presses that
 * keep spot colours apart lose such effects.
 */
export function checkSpotRisk(pages: readonly mupdf.PDFObject[]): Finding[] {
  const found = nothingFound();
  for (const page of pages) readPage(page, found);
  if (!found.spots.size) return [];
  const [spots, blend_modes] = [[...found.spots], [...found.modes]];
  return [{ code: 'spot_blend_risk', level: 'caution', spots, blend_modes, overprint: found.overprint }];
}

/**
 * Where something overprints spot colours, black included: by the number of the page or form, and by the place in its
 * content where the operation begins.
 */
export function findOverprints(pages: readonly mupdf.PDFObject[]): ReadonlySet<string> {
  const found = nothingFound();
  for (const page of pages) readPage(page, found);
  return found.places;
}

interface Found {
  spots: Set<string>;
  modes: Set<string>;
  overprint: boolean;
  /** As `findOverprints` answers them. */
  places: Set<string>;
}

const nothingFound = (): Found => ({ spots: new Set(), modes: new Set(), overprint: false, places: new Set() });

function readPage(page: mupdf.PDFObject, found: Found): void {
  const start = { ...START, clip: rectangle(page.getInheritable('MediaBox')) ?? START.clip };
  const content = joinContents(contentStreams(page.get('Contents')).map((stream) => unpack(stream).bytes));
  new PaintedAreas(found).read(content, page, page.getInheritable('Resources'), start);
}

interface Color {
  ink: Ink;
  spots: readonly string[];
  /** Pure black covers everything, whether it overprints or not. */
  isBlack: boolean;
}

interface GraphicsState extends Effects {
  matrix: mupdf.Matrix;
  clip: mupdf.Rect;
  fill: Color;
  stroke: Color;
  fontSize: number;
}

const BLACK: Color = { ink: PROCESS, spots: [], isBlack: true };
const START: GraphicsState = {
  matrix: mupdf.Matrix.identity,
  clip: [-20_000, -20_000, 20_000, 20_000],
  fill: BLACK,
  stroke: BLACK,
  mode: 'Normal',
  overprintsFill: false,
  overprintsStroke: false,
  fontSize: 1,
};

const NOTHING: mupdf.Rect = [Infinity, Infinity, -Infinity, -Infinity];
const DEEPEST_FORM = 20;
/** On one page: forms that draw each other can be endless. */
const MOST_FORMS = 5000;

/** Beyond so many, areas count as one. */
const MOST_AREAS = 300;

class PaintedAreas {
  readonly #found: Found;
  readonly #all: mupdf.Rect[] = [];
  readonly #withSpots: { area: mupdf.Rect; spots: readonly string[] }[] = [];
  #depth = 0;
  #forms = 0;
  /** Of the operation that is being read. */
  #place = '';

  constructor(found: Found) {
    this.#found = found;
  }

  /** `piece`: the page or form whose content it is. */
  read(content: Uint8Array, piece: mupdf.PDFObject, resources: mupdf.PDFObject, start: GraphicsState): void {
    const number = piece.asIndirect();
    let state = start;
    const saved: GraphicsState[] = [];
    let path = NOTHING;
    let clips = false;
    let line: mupdf.Matrix = mupdf.Matrix.identity;

    const named = (kind: string, name: PdfValue | undefined) => resourceNamed(resources, kind, name);
    const inView = (box: mupdf.Rect) => common(mupdf.Rect.transform(box, state.matrix), state.clip);
    const setColor = (kind: 'fill' | 'stroke', color: Color) => {
      state = { ...state, [kind]: color };
    };
    const mix = (kind: 'fill' | 'stroke', { numbers }: Operation) => {
      const { ink } = state[kind];
      const spots = ink.spots.filter((name, at) => name && !isFinishing(name) && (numbers[at] ?? 1) > 0);
      setColor(kind, { ink, spots, isBlack: false });
    };
    const paintPath = (operator: string) => {
      const area = path === NOTHING ? undefined : common(path, state.clip);
      if (area && /^[fFbB]/.test(operator)) this.#paint(area, state.fill, state.mode, state.overprintsFill);
      if (area && /^[sSbB]/.test(operator)) this.#paint(area, state.stroke, state.mode, state.overprintsStroke);
    };

    for (const operation of readOperations(content)) {
      const { operator } = operation;
      this.#place = `${number} ${operation.start}`;
      switch (operator) {
        case 'q':
          saved.push(state);
          break;
        case 'Q':
          state = saved.pop() ?? state;
          break;
        case 'cm':
          state = { ...state, matrix: mupdf.Matrix.concat(operation.numbers as mupdf.Matrix, state.matrix) };
          break;
        case 'm':
        case 'l':
        case 'c':
        case 'v':
        case 'y':
          path = withPoints(path, operation.numbers, state.matrix);
          break;
        case 're': {
          const [x = 0, y = 0, w = 0, h = 0] = operation.numbers;
          path = withPoints(path, [x, y, x + w, y, x, y + h, x + w, y + h], state.matrix);
          break;
        }
        case 'W':
        case 'W*':
          clips = true;
          break;
        case 'n':
        case 'f':
        case 'F':
        case 'f*':
        case 'S':
        case 's':
        case 'B':
        case 'B*':
        case 'b':
        case 'b*':
          if (operator !== 'n') paintPath(operator);
          if (clips) state = { ...state, clip: common(path, state.clip) ?? NOTHING };
          path = NOTHING;
          clips = false;
          break;
        case 'cs':
        case 'CS': {
          const space = named('ColorSpace', operation.operands[0]);
          const ink = readInk(space);
          const spots = ink.spots.filter((name) => name && !isFinishing(name));
          setColor(operator === 'cs' ? 'fill' : 'stroke', { ink, spots, isBlack: false });
          break;
        }
        case 'sc':
        case 'scn':
          mix('fill', operation);
          break;
        case 'SC':
        case 'SCN':
          mix('stroke', operation);
          break;
        case 'g':
        case 'rg':
        case 'k':
          setColor('fill', processColor(operation.numbers));
          break;
        case 'G':
        case 'RG':
        case 'K':
          setColor('stroke', processColor(operation.numbers));
          break;
        case 'gs':
          state = { ...state, ...effectsIn(named('ExtGState', operation.operands[0])) };
          break;
        case 'BT':
          line = mupdf.Matrix.identity;
          break;
        case 'Tf':
          state = { ...state, fontSize: operation.numbers[0] ?? 1 };
          break;
        case 'Tm':
          line = operation.numbers as mupdf.Matrix;
          break;
        case 'Td':
        case 'TD': {
          const [x = 0, y = 0] = operation.numbers;
          line = mupdf.Matrix.concat(mupdf.Matrix.translate(x, y), line);
          break;
        }
        case 'Tj':
        case 'TJ': {
          // As high as its letters; about as wide as text of that length.
          const length = (operation.end - operation.start) * 0.5 * state.fontSize;
          const area = inView(mupdf.Rect.transform([0, -0.2 * state.fontSize, length, 0.8 * state.fontSize], line));
          if (area) this.#paint(area, state.fill, state.mode, state.overprintsFill);
          break;
        }
        case 'sh':
          this.#paint(state.clip, colorOf(named('Shading', operation.operands[0])), state.mode, state.overprintsFill);
          break;
        case 'Do': {
          const object = named('XObject', operation.operands[0]);
          if (!object.isStream()) break;
          if (isForm(object)) this.#readForm(object, resources, state);
          else {
            const area = inView([0, 0, 1, 1]);
            if (area) this.#paint(area, colorOf(object), state.mode, state.overprintsFill);
          }
          break;
        }
      }
    }
  }

  #readForm(form: mupdf.PDFObject, outerResources: mupdf.PDFObject, state: GraphicsState): void {
    if (this.#depth >= DEEPEST_FORM || ++this.#forms > MOST_FORMS) return;
    const own = form.get('Resources');
    const inner = form.get('Matrix');
    const matrix = inner.isArray()
      ? mupdf.Matrix.concat(entriesOf(inner).map((entry) => entry.asNumber()) as mupdf.Matrix, state.matrix)
      : state.matrix;
    const box = rectangle(form.get('BBox'));
    const clip = box ? common(mupdf.Rect.transform(box, matrix), state.clip) : state.clip;
    if (!clip) return;
    this.#depth++;
    this.read(unpack(form).bytes, form, own.isDictionary() ? own : outerResources, { ...state, matrix, clip });
    this.#depth--;
  }

  #paint(area: mupdf.Rect, { spots, isBlack }: Color, mode: string, overprints: boolean): void {
    const isMixed = mode !== 'Normal';
    if (isMixed || overprints) {
      const below = this.#withSpots.filter((painted) => common(painted.area, area)).flatMap((painted) => painted.spots);
      if (below.length && overprints) this.#found.places.add(this.#place);
      const hitsSomething = spots.length > 0 && this.#all.some((painted) => common(painted, area));
      const affected = isBlack && !isMixed ? [] : hitsSomething ? [...spots, ...below] : below;
      for (const spot of affected) this.#found.spots.add(spot);
      if (affected.length && isMixed) this.#found.modes.add(mode);
      if (affected.length && !isMixed) this.#found.overprint = true;
    }
    if (this.#all.length < MOST_AREAS) this.#all.push(area);
    else this.#all[0] = around(this.#all[0]!, area);
    if (!spots.length) return;
    if (this.#withSpots.length < MOST_AREAS) this.#withSpots.push({ area, spots });
    else this.#withSpots[0] = { area: around(this.#withSpots[0]!.area, area), spots };
  }
}

function processColor(amounts: readonly number[]): Color {
  const isBlack = amounts.length === 4 ? amounts.join() === '0,0,0,1' : amounts.every((amount) => amount === 0);
  return { ink: PROCESS, spots: [], isBlack };
}

/** Of a picture or a shading. */
function colorOf(object: mupdf.PDFObject): Color {
  const ink = object.isDictionary() ? readInk(object.get('ColorSpace')) : PROCESS;
  return { ink, spots: ink.spots.filter((name) => name && !isFinishing(name)), isBlack: false };
}

function withPoints(box: mupdf.Rect, numbers: readonly number[], [a, b, c, d, e, f]: mupdf.Matrix): mupdf.Rect {
  let [left, bottom, right, top] = box;
  for (let at = 0; at + 1 < numbers.length; at += 2) {
    const x = a * numbers[at]! + c * numbers[at + 1]! + e;
    const y = b * numbers[at]! + d * numbers[at + 1]! + f;
    left = Math.min(left, x);
    right = Math.max(right, x);
    bottom = Math.min(bottom, y);
    top = Math.max(top, y);
  }
  return [left, bottom, right, top];
}

/** What two areas have in common; a line has no height and still meets others. */
function common(a: mupdf.Rect, b: mupdf.Rect): mupdf.Rect | undefined {
  const [left, bottom] = [Math.max(a[0], b[0]), Math.max(a[1], b[1])];
  const [right, top] = [Math.min(a[2], b[2]), Math.min(a[3], b[3])];
  return left <= right && bottom <= top ? [left, bottom, right, top] : undefined;
}

const around = (a: mupdf.Rect, b: mupdf.Rect): mupdf.Rect => [
  Math.min(a[0], b[0]),
  Math.min(a[1], b[1]),
  Math.max(a[2], b[2]),
  Math.max(a[3], b[3]),
];
