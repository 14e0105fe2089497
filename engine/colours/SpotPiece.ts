import { applyEdits, type Edit, type Operation, readOperations } from '../pdf/contentStream.ts';
import { GraphicsState, type Inks, operatorsFor, START, type State } from '../pdf/GraphicsState.ts';
import type * as mupdf from '../pdf/mupdf.ts';
import { isForm, resourceNamed } from '../pdf/objects.ts';
import { OwnNames } from '../pdf/ownResources.ts';
import { SHOWS_TEXT } from '../pdf/textModes.ts';
import { type PdfValue, writeValue } from '../pdf/values.ts';
import type { Piece } from '../rewrite/editContents.ts';
import type { SpotConversion } from './SpotConversion.ts';
import type { SpotSpace } from './SpotSpace.ts';

/** What areas or lines are painted with. */
interface Paint {
  /** Inks that have become process colours. */
  readonly space?: SpotSpace | undefined;
  /** The colour is that of a pattern which has none of its own. */
  readonly isForPattern?: boolean;
  /** Nothing but black; where it overprints, it leaves the others alone by itself. */
  readonly isBlack?: boolean;
}

export interface PaintState extends State<Paint, undefined> {
  /** The new content multiplies here in place of overprinting. */
  multiplies: boolean;
}

/** That which a colour space begins with. */
interface FirstColor {
  edit: Edit;
  isForLines: boolean;
}

export const BEGINNING: PaintState = { ...START, fill: {}, stroke: {}, multiplies: false };

/** Rewrites one piece of content so that it paints in process colours, where spot colours were. */
export class SpotPiece {
  readonly #conversion: SpotConversion;
  readonly #piece: Piece;
  readonly #edits: Edit[] = [];
  readonly #state: GraphicsState<Paint, undefined, PaintState>;
  /** Where the path began that is being built: nothing but its own operators may stand inside it. */
  #pathStart: number | undefined;
  #hasNewObjects = false;
  /** Of the operation before this one. */
  #firstColor: FirstColor | undefined;
  #states: OwnNames | undefined;
  #spaces: OwnNames | undefined;

  constructor(conversion: SpotConversion, piece: Piece, start: PaintState) {
    this.#conversion = conversion;
    this.#piece = piece;
    const inks: Inks<Paint> = {
      of: (operation) => ({ isBlack: isBlack(operation) }),
      in: (space, operation) => this.#useSpace(space, operation),
      mixed: (paint, operation) => this.#useColor(paint, operation),
    };
    this.#state = new GraphicsState(piece.resources, start, { inks });
  }

  /** The new content, or nothing where all stays as it was. */
  run(): Uint8Array | undefined {
    const { content } = this.#piece;
    for (const operation of readOperations(content, OPERATORS)) this.#apply(operation);
    return this.#edits.length || this.#hasNewObjects ? applyEdits(content, this.#edits) : undefined;
  }

  #apply(operation: Operation): void {
    const firstColor = this.#firstColor;
    switch (operation.operator) {
      case 'gs':
        this.#state.apply(operation);
        if (this.#state.settingsOf(operation).blendMode) this.#state.now.multiplies = false;
        break;
      case 'm':
      case 're':
        this.#pathStart ??= operation.start;
        break;
      case 'n':
        this.#pathStart = undefined;
        break;
      case 'f':
      case 'F':
      case 'f*':
        this.#paint(operation, true, false);
        break;
      case 'S':
      case 's':
        this.#paint(operation, false, true);
        break;
      case 'B':
      case 'B*':
      case 'b':
      case 'b*':
        this.#paint(operation, true, true);
        break;
      case 'Tj':
      case 'TJ':
      case "'":
      case '"': {
        const mode = this.#state.now.textMode % 4; // From 4 on, the letters cut off what follows, too.
        this.#paint(operation, mode === 0 || mode === 2, mode === 1 || mode === 2);
        break;
      }
      case 'sh':
        this.#paintObject(operation, this.#conversion.convertShading(this.#named('Shading', operation.operands[0])));
        break;
      case 'Do':
        this.#draw(operation);
        break;
      case 'BI':
        this.#passInlineImage(operation);
        break;
      default:
        this.#state.apply(operation);
    }
    if (this.#firstColor === firstColor) this.#firstColor = undefined;
  }

  #named(kind: string, name: PdfValue | undefined): mupdf.PDFObject {
    return resourceNamed(this.#piece.resources, kind, name);
  }

  #replace({ start, end }: Operation, text: string): void {
    this.#edits.push({ from: start, to: end, text });
  }

  #useSpace(object: mupdf.PDFObject, operation: Operation): Paint {
    const space = this.#conversion.spaceOf(object);
    const isForPattern = object.isArray() && object.get(0).toString() === '/Pattern';
    if (space && isForPattern) this.#replace(operation, `/${this.#nameOfPatternSpace()} ${operation.operator}`);
    else if (space) {
      const isForLines = operation.operator === 'CS';
      this.#replace(operation, `${space.colorOf([])} ${isForLines ? 'K' : 'k'}`);
      this.#firstColor = { edit: this.#edits.at(-1)!, isForLines };
    }
    return { space, isForPattern };
  }

  #useColor(paint: Paint, operation: Operation): Paint {
    const { space, isForPattern } = paint;
    const isForLines = /^[A-Z]/.test(operation.operator);
    const pattern = operation.end - operation.start < MOST_OPERANDS ? operation.operands.at(-1) : undefined;
    if (typeof pattern === 'string') {
      const object = this.#named('Pattern', pattern);
      const shading = object.isDictionary() && !object.isStream() ? object.get('Shading') : undefined;
      if (shading && this.#conversion.convertShading(shading)) this.#hasNewObjects = true;
    }
    if (!space) return paint;
    // Mostly a space is selected to set a colour in it at once.
    if (this.#firstColor?.isForLines === isForLines) this.#firstColor.edit.text = '';
    const color = space.colorOf(operation.numbers);
    if (isForPattern) this.#replace(operation, `${color} ${writeValue(pattern ?? null)} ${operation.operator}`);
    else this.#replace(operation, `${color} ${isForLines ? 'K' : 'k'}`);
    return paint;
  }

  #paint(operation: Operation, fills: boolean, strokes: boolean): void {
    const { fill, stroke, overprintsFill, overprintsStroke } = this.#state.now;
    for (const { space } of [...(fills ? [fill] : []), ...(strokes ? [stroke] : [])]) {
      if (space) this.#conversion.countUse(space);
    }
    const mixes =
      (fills && overprintsFill && this.#mixes(fill, operation)) ||
      (strokes && overprintsStroke && this.#mixes(stroke, operation));
    this.#multiply(mixes, this.#pathStart ?? operation.start);
    this.#pathStart = undefined;
  }

  /** Of a picture or a gradient, with its former inks. */
  #paintObject(operation: Operation, space: SpotSpace | undefined): void {
    if (space) this.#hasNewObjects = true;
    this.#multiply(this.#state.now.overprintsFill && this.#mixes({ space }, operation), operation.start);
  }

  /** Whether what overprints has left spot colours below it as they were, or was one itself. */
  #mixes({ space, isBlack }: Paint, { start }: Operation): boolean {
    if (space) return true;
    if (isBlack && this.#state.now.overprintMode === 1) return false;
    return this.#conversion.liesOnSpots(this.#piece.object, start);
  }

  /** Among process colours overprinting replaces what it meets; an ink of its own was added to it. */
  #multiply(isWanted: boolean, at: number): void {
    const { blendMode, multiplies, overprintsFill, overprintsStroke, overprintMode } = this.#state.now;
    const needed = isWanted && blendMode === 'Normal';
    if (needed === multiplies || this.#piece.kind === 'glyph') return;
    const settings = needed
      ? { BM: 'Multiply' }
      : { BM: 'Normal', OP: overprintsStroke, op: overprintsFill, OPM: overprintMode };
    this.#states ??= this.#ownNames('ExtGState', 'Mix');
    this.#edits.push({ from: at, to: at, text: `/${this.#states.nameOf(this.#conversion.stateOf(settings))} gs ` });
    this.#state.now.multiplies = needed;
  }

  #draw(operation: Operation): void {
    const object = this.#named('XObject', operation.operands[0]);
    if (!object.isStream()) return;
    if (isForm(object)) {
      this.#multiply(false, operation.start);
      this.#conversion.passState(object, this.#state.now);
    } else if (object.get('ImageMask').asBoolean()) {
      this.#paint(operation, true, false);
    } else {
      this.#paintObject(operation, this.#conversion.convertImage(object));
    }
  }

  #passInlineImage(operation: Operation): void {
    const [...entries] = operation.operands;
    const at = entries.findIndex((entry) => entry === '/CS' || entry === '/ColorSpace');
    const space = at < 0 ? undefined : this.#conversion.spaceOf(this.#named('ColorSpace', entries[at + 1]));
    if (space) this.#conversion.refuse(space, '쪽 내용 속 이미지에 쓰임');
    this.#paint(operation, true, false);
  }

  #nameOfPatternSpace(): string {
    this.#spaces ??= this.#ownNames('ColorSpace', 'Process');
    return this.#spaces.nameOf(this.#conversion.patternSpace);
  }

  #ownNames(kind: string, prefix: string): OwnNames {
    const { object, resources } = this.#piece;
    return new OwnNames(this.#conversion.pdf, object, kind, prefix, resources);
  }
}

const OPERATORS = operatorsFor(
  ['fill', 'stroke', 'textMode'],
  [...'m re n f F f* S s B B* b b* sh Do BI'.split(' '), ...SHOWS_TEXT],
);

/** Longer ones are no colours. */
const MOST_OPERANDS = 500;

function isBlack({ operator, numbers }: Operation): boolean {
  return /^[kK]$/.test(operator) && numbers.slice(0, 3).every((amount) => amount === 0);
}
