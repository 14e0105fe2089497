/*
 * Goes through the contents of pages as a press would paint them and notes where spot colours meet
 * other areas through a blend mode or overprinting. `PaintedAreas` follows the graphics state,
 * reduces whatever is painted to its bounding box and compares that with the boxes painted before
 * on the page. Forms are read in the same way, with the state of the place that draws them. All
 * pages of a call write into one `Found`, from which the two exported functions take different
 * parts. Because boxes are compared and not outlines, two shapes can count as meeting that do not
 * touch.
 */
import type { Finding } from '../../app/shared/intake/inspectCommand.ts';
import { readOperations } from '../pdf/contentStream.ts';
import { GraphicsState, type Inks, operatorsFor, START, type State } from '../pdf/GraphicsState.ts';
import * as mupdf from '../pdf/mupdf.ts';
import { entriesOf, isForm, rectangle, resourceNamed } from '../pdf/objects.ts';
import { contentStreams, joinContents } from '../pdf/pageContent.ts';
import { SHOWS_TEXT } from '../pdf/textModes.ts';
import type { PdfValue } from '../pdf/values.ts';
import { isFinishing } from './colors.ts';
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
  // The same walk as for the risk, but answering with the places, where black also counts.
  const found = nothingFound();
  for (const page of pages) readPage(page, found);
  return found.places;
}

interface Found {
  /**
   * The spot colours affected, whether they lie above or below.
   */
  spots: Set<string>;
  modes: Set<string>;
  overprint: boolean;
  /** As `findOverprints` answers them. */
  places: Set<string>;
}

const nothingFound = (): Found => ({ spots: new Set(), modes: new Set(), overprint: false, places: new Set() });

function readPage(page: mupdf.PDFObject, found: Found): void {
  // Without a readable MediaBox the clip is an area larger than usual pages.
  const start = { ...BEGINNING, clip: rectangle(page.getInheritable('MediaBox')) ?? BEGINNING.clip };
  // The streams are joined before reading, since the content of a page may be divided between any
  // two of its tokens.
  const content = joinContents(contentStreams(page.get('Contents')).map((stream) => unpack(stream).bytes));
  // A new object for each page, so that areas of different pages never meet.
  new PaintedAreas(found).read(content, page, page.getInheritable('Resources'), start);
}

/**
 * `ink` is kept beside the spots because a later operator may set new amounts in the same colour
 * space.
 */
interface Color {
  ink: Ink;
  spots: readonly string[];
  /** Pure black covers everything, whether it overprints or not. */
  isBlack: boolean;
}

interface PaintState extends State<Color> {
  clip: mupdf.Rect;
}

const BLACK: Color = { ink: PROCESS, spots: [], isBlack: true };
const BEGINNING: PaintState = { ...START, fill: BLACK, stroke: BLACK, clip: [-20_000, -20_000, 20_000, 20_000] };

const INKS: Inks<Color> = {
  of: ({ numbers }) => ({
    ink: PROCESS,
    spots: [],
    isBlack: numbers.length === 4 ? numbers.join() === '0,0,0,1' : numbers.every((amount) => amount === 0),
  }),
  // A colour space just chosen has no amounts yet; its spot colours then count as printed in full.
  in: (space) => colorIn(readInk(space)),
  mixed: ({ ink }, { numbers }) => colorIn(ink, numbers),
};

/**
 * The second list holds the operators that `read` handles itself; the others go on to
 * `state.apply`.
 */
const OPERATORS = operatorsFor(
  ['matrix', 'fill', 'stroke', 'fontSize'],
  [...'m l c v y re W W* n f F f* S s B B* b b* BT Tm Td TD sh Do'.split(' '), ...SHOWS_TEXT],
);

/**
 * Turned inside out, so that the first point added becomes all four edges. It has nothing in
 * common with any area, and as a path it means that there is none.
 */
const NOTHING: mupdf.Rect = [Infinity, Infinity, -Infinity, -Infinity];
/**
 * Limits how deep forms may be nested, which also stops a form that draws itself.
 */
const DEEPEST_FORM = 20;
/** On one page: forms that draw each other can be endless. */
const MOST_FORMS = 5000;

/** Beyond so many, areas count as one. */
const MOST_AREAS = 300;

/**
 * Remembers what has been painted on one page, in the order of painting, so that each new area is
 * compared with those below it. `read` and `#readForm` call each other for nested forms and share
 * these fields.
 */
class PaintedAreas {
  readonly #found: Found;
  /**
   * The boxes of everything painted, in page coordinates; `#withSpots` repeats those that hold
   * spot colours.
   */
  readonly #all: mupdf.Rect[] = [];
  readonly #withSpots: { area: mupdf.Rect; spots: readonly string[] }[] = [];
  #depth = 0;
  /**
   * Counts every form drawn and is never lowered, unlike the depth.
   */
  #forms = 0;
  /** Of the operation that is being read. */
  #place = '';

  constructor(found: Found) {
    this.#found = found;
  }

  /** `piece`: the page or form whose content it is. */
  read(content: Uint8Array, piece: mupdf.PDFObject, resources: mupdf.PDFObject, start: PaintState): void {
    const number = piece.asIndirect();
    const state = new GraphicsState(resources, start, { inks: INKS });
    // The box is kept in page coordinates, so a change of the matrix after a point was added does
    // not move it.
    let path = NOTHING;
    let clips = false;
    let line: mupdf.Matrix = mupdf.Matrix.identity;

    const named = (kind: string, name: PdfValue | undefined) => resourceNamed(resources, kind, name);
    const inView = (box: mupdf.Rect) => common(mupdf.Rect.transform(box, state.now.matrix), state.now.clip);
    const paintPath = (operator: string) => {
      const { fill, stroke, clip, blendMode, overprintsFill, overprintsStroke } = state.now;
      // A path outside the clip leaves no area and paints nothing.
      const area = path === NOTHING ? undefined : common(path, clip);
      // The first letter tells what is painted: `f` and `F` fill, `s` and `S` stroke, `b` and `B`
      // do both, the filling first.
      if (area && /^[fFbB]/.test(operator)) this.#paint(area, fill, blendMode, overprintsFill);
      if (area && /^[sSbB]/.test(operator)) this.#paint(area, stroke, blendMode, overprintsStroke);
    };

    for (const operation of readOperations(content, OPERATORS)) {
      const { operator } = operation;
      this.#place = `${number} ${operation.start}`;
      switch (operator) {
        case 'm':
        case 'l':
        case 'c':
        case 'v':
        case 'y':
          // Control points of curves are included; a curve never leaves the box around them.
          path = withPoints(path, operation.numbers, state.now.matrix);
          break;
        case 're': {
          const [x = 0, y = 0, w = 0, h = 0] = operation.numbers;
          // All four corners are needed, since the matrix may turn the rectangle.
          path = withPoints(path, [x, y, x + w, y, x, y + h, x + w, y + h], state.now.matrix);
          break;
        }
        case 'W':
        case 'W*':
          // Clipping waits for the operator that ends the path, as PDF has it: that one still
          // paints within the old clip.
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
          // If nothing is left in common, the clip becomes `NOTHING`, and later areas are no
          // longer in view.
          if (clips) state.now.clip = common(path, state.now.clip) ?? NOTHING;
          path = NOTHING;
          clips = false;
          break;
        case 'BT':
          line = mupdf.Matrix.identity;
          break;
        case 'Tm':
          line = operation.numbers as mupdf.Matrix;
          break;
        case 'Td':
        case 'TD': {
          const [x = 0, y = 0] = operation.numbers;
          // The shift comes before the old matrix, so it is measured in the scaled and turned
          // units of the text.
          line = mupdf.Matrix.concat(mupdf.Matrix.translate(x, y), line);
          break;
        }
        case 'Tj':
        case 'TJ':
        case "'":
        case '"': {
          // As high as its letters; about as wide as text of that length.
          const { fontSize, fill, blendMode, overprintsFill } = state.now;
          // Half the font size for each byte of the operation: 10 bytes at size 12 give a box 60
          // wide, reaching from 2.4 below the line to 9.6 above it.
          const length = (operation.end - operation.start) * 0.5 * fontSize;
          const area = inView(mupdf.Rect.transform([0, -0.2 * fontSize, length, 0.8 * fontSize], line));
          if (area) this.#paint(area, fill, blendMode, overprintsFill);
          break;
        }
        case 'sh': {
          const { clip, blendMode, overprintsFill } = state.now;
          // A shading has no path and fills the whole clip.
          this.#paint(clip, colorOf(named('Shading', operation.operands[0])), blendMode, overprintsFill);
          break;
        }
        case 'Do': {
          const object = named('XObject', operation.operands[0]);
          if (!object.isStream()) break;
          if (isForm(object)) this.#readForm(object, resources, state.now);
          else {
            // A picture always fills the unit square, which the matrix stretches to its size.
            const area = inView([0, 0, 1, 1]);
            if (area) this.#paint(area, colorOf(object), state.now.blendMode, state.now.overprintsFill);
          }
          break;
        }
        default:
          state.apply(operation);
      }
    }
  }

  #readForm(form: mupdf.PDFObject, outerResources: mupdf.PDFObject, state: PaintState): void {
    // A form that lies too deep is not counted, because the second test is then not reached.
    if (this.#depth >= DEEPEST_FORM || ++this.#forms > MOST_FORMS) return;
    const own = form.get('Resources');
    const inner = form.get('Matrix');
    // The matrix of the form applies first, then that of the place where it is drawn.
    const matrix = inner.isArray()
      ? mupdf.Matrix.concat(entriesOf(inner).map((entry) => entry.asNumber()) as mupdf.Matrix, state.matrix)
      : state.matrix;
    const box = rectangle(form.get('BBox'));
    // The BBox is given in the form's own coordinates and narrows the clip; a form wholly outside
    // it is not read.
    const clip = box ? common(mupdf.Rect.transform(box, matrix), state.clip) : state.clip;
    if (!clip) return;
    this.#depth++;
    // A form without resources uses those around it. The state is copied, so the changed matrix
    // and clip do not reach the caller.
    this.read(unpack(form).bytes, form, own.isDictionary() ? own : outerResources, { ...state, matrix, clip });
    this.#depth--;
  }

  #paint(area: mupdf.Rect, { spots, isBlack }: Color, mode: string, overprints: boolean): void {
    const isMixed = mode !== 'Normal';
    if (isMixed || overprints) {
      const below = this.#withSpots.filter((painted) => common(painted.area, area)).flatMap((painted) => painted.spots);
      // Noted before black is sorted out, as `findOverprints` includes it.
      if (below.length && overprints) this.#found.places.add(this.#place);
      const hitsSomething = spots.length > 0 && this.#all.some((painted) => common(painted, area));
      // Pure black that merely overprints affects no spot colour. Otherwise those below count, and
      // the own ones if anything lies below: Orange in Multiply over a plain CMYK box gives
      // `['Orange']`, but over bare paper nothing.
      const affected = isBlack && !isMixed ? [] : hitsSomething ? [...spots, ...below] : below;
      for (const spot of affected) this.#found.spots.add(spot);
      if (affected.length && isMixed) this.#found.modes.add(mode);
      if (affected.length && !isMixed) this.#found.overprint = true;
    }
    // Added after the comparison, or the area would meet itself. Once 300 are held, the first one
    // grows around each further area; it may then seem to meet more than it does, but no area is
    // lost.
    if (this.#all.length < MOST_AREAS) this.#all.push(area);
    else this.#all[0] = around(this.#all[0]!, area);
    if (!spots.length) return;
    if (this.#withSpots.length < MOST_AREAS) this.#withSpots.push({ area, spots });
    else this.#withSpots[0] = { area: around(this.#withSpots[0]!.area, area), spots };
  }
}

/** Of a picture or a shading. */
const colorOf = (object: mupdf.PDFObject) =>
  colorIn(object.isDictionary() ? readInk(object.get('ColorSpace')) : PROCESS);

function colorIn(ink: Ink, amounts: readonly number[] = []): Color {
  // Names and amounts belong together by their position. With `['Orange', 'Blue']` and the amounts
  // 0 and 0.4 only Blue remains; a missing amount counts as 1.
  const spots = ink.spots.filter((name, at) => name && !isFinishing(name) && (amounts[at] ?? 1) > 0);
  return { ink, spots, isBlack: false };
}

function withPoints(box: mupdf.Rect, numbers: readonly number[], [a, b, c, d, e, f]: mupdf.Matrix): mupdf.Rect {
  let [left, bottom, right, top] = box;
  // Takes the numbers in pairs and leaves out an odd one at the end. With a matrix that shifts by
  // 10 and 20, the point 5 5 becomes 15 25.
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
  // Areas that merely touch count as meeting: boxes from 0 to 10 and from 10 to 20 share the edge
  // at 10.
  return left <= right && bottom <= top ? [left, bottom, right, top] : undefined;
}

const around = (a: mupdf.Rect, b: mupdf.Rect): mupdf.Rect => [
  Math.min(a[0], b[0]),
  Math.min(a[1], b[1]),
  Math.max(a[2], b[2]),
  Math.max(a[3], b[3]),
];
