import type { Operation } from './contentStream.ts';
import * as mupdf from './mupdf.ts';
import { entriesOf, resourceNamed } from './objects.ts';
import type { PdfValue } from './values.ts';

/** What holds for all that a content stream draws next. `Ink` and `Font` are what its reader makes of them. */
export interface State<Ink = undefined, Font = never> {
  /** From the coordinates of what is drawn to those of the page, or of whatever the reader began with. */
  matrix: mupdf.Matrix;
  lineWidth: number;
  /** Lengths of strokes and gaps; none for unbroken lines. */
  dashes: readonly number[];
  dashStart: number;
  /** What areas are painted with, */
  fill: Ink;
  /** and lines. */
  stroke: Ink;
  /** Null: one that the file does not have. Nothing: none was chosen yet. */
  font: Font | null | undefined;
  fontSize: number;
  letterSpace: number;
  wordSpace: number;
  /** The width of letters against their height. */
  stretch: number;
  leading: number;
  rise: number;
  /** How text is painted, as `Tr` numbers it. */
  textMode: number;
  /** The name of the blend mode: "Normal" covers what lies below. */
  blendMode: string;
  overprintsFill: boolean;
  overprintsStroke: boolean;
  /** As `OPM` says it: 1 lets inks of which a colour has none stay below it. */
  overprintMode: number;
}

export const START: Readonly<State> = {
  matrix: mupdf.Matrix.identity,
  lineWidth: 1,
  dashes: [],
  dashStart: 0,
  fill: undefined,
  stroke: undefined,
  font: undefined,
  fontSize: 0,
  letterSpace: 0,
  wordSpace: 0,
  stretch: 1,
  leading: 0,
  rise: 0,
  textMode: 0,
  blendMode: 'Normal',
  overprintsFill: false,
  overprintsStroke: false,
  overprintMode: 0,
};

/** What a reader makes of the operators that set colours. Those for lines have their names in capitals. */
export interface Inks<Ink> {
  /** `g`, `rg` or `k`. */
  of(operation: Operation): Ink;
  /** `cs`, which begins with the space's first colour. Null stands for a space that needs no resources. */
  in(space: mupdf.PDFObject, operation: Operation): Ink;
  /** `sc` or `scn`: another colour, or a pattern, in the space selected before. */
  mixed(ink: Ink, operation: Operation): Ink;
}

/** A reader that needs neither colours nor fonts says nothing. */
export interface Interpreter<Ink, Font> {
  inks?: Inks<Ink>;
  fontOf?(font: mupdf.PDFObject): Font;
}

/** The operators by which each part changes, but for `gs`, which can change most of them. */
const CHANGED_BY: Record<keyof State, string> = {
  matrix: 'cm',
  lineWidth: 'w',
  dashes: 'd',
  dashStart: 'd',
  fill: 'g rg k cs sc scn',
  stroke: 'G RG K CS SC SCN',
  font: 'Tf',
  fontSize: 'Tf',
  letterSpace: 'Tc "',
  wordSpace: 'Tw "',
  stretch: 'Tz',
  leading: 'TL TD',
  rise: 'Ts',
  textMode: 'Tr',
  blendMode: '',
  overprintsFill: '',
  overprintsStroke: '',
  overprintMode: '',
};

/** For `readOperations`: those that a reader needs who wants to know these parts of the state, and `others`. */
export function operatorsFor(parts: readonly (keyof State)[], others: Iterable<string>): ReadonlySet<string> {
  return new Set(['q', 'Q', 'gs', ...parts.flatMap((part) => CHANGED_BY[part].split(' ')), ...others]);
}

/**
 * Follows the state that a content stream draws in. A reader may keep parts of its own in it: they, too, come back when
 * the content restores what it saved.
 */
export class GraphicsState<Ink, Font, Now extends State<Ink, Font> = State<Ink, Font>> {
  /** Goes on changing: whoever remembers it keeps a copy. */
  now: Now;
  readonly #resources: mupdf.PDFObject;
  readonly #inks: Inks<Ink> | undefined;
  readonly #fontOf: ((font: mupdf.PDFObject) => Font) | undefined;
  readonly #saved: Now[] = [];
  readonly #fonts = new Map<string, Font | null>();
  readonly #settings = new Map<string, Partial<State<Ink, Font>>>();

  constructor(resources: mupdf.PDFObject, start: Readonly<Now>, { inks, fontOf }: Interpreter<Ink, Font> = {}) {
    this.#resources = resources;
    this.#inks = inks;
    this.#fontOf = fontOf;
    this.now = { ...start };
  }

  /** How many states are saved. */
  get depth(): number {
    return this.#saved.length;
  }

  apply(operation: Operation): void {
    const now: State<Ink, Font> = this.now;
    const { operator } = operation;
    switch (operator) {
      case 'q':
        this.#saved.push({ ...this.now });
        break;
      case 'Q':
        this.now = this.#saved.pop() ?? this.now;
        break;
      case 'cm':
        now.matrix = mupdf.Matrix.concat(operation.numbers as mupdf.Matrix, now.matrix);
        break;
      case 'w':
        now.lineWidth = operation.numbers[0] ?? 1;
        break;
      case 'd': {
        const [dashes, dashStart] = operation.operands;
        now.dashes = onlyNumbers(dashes);
        now.dashStart = Number(dashStart) || 0;
        break;
      }
      case 'g':
      case 'rg':
      case 'k':
        if (this.#inks) now.fill = this.#inks.of(operation);
        break;
      case 'G':
      case 'RG':
      case 'K':
        if (this.#inks) now.stroke = this.#inks.of(operation);
        break;
      case 'cs':
      case 'CS': {
        const space = resourceNamed(this.#resources, 'ColorSpace', operation.operands[0]);
        if (this.#inks) now[operator === 'cs' ? 'fill' : 'stroke'] = this.#inks.in(space, operation);
        break;
      }
      case 'sc':
      case 'scn':
        if (this.#inks) now.fill = this.#inks.mixed(now.fill, operation);
        break;
      case 'SC':
      case 'SCN':
        if (this.#inks) now.stroke = this.#inks.mixed(now.stroke, operation);
        break;
      case 'gs':
        Object.assign(now, this.settingsOf(operation));
        break;
      case 'Tf': {
        const [name, size] = operation.operands;
        now.font = this.#fontNamed(String(name));
        now.fontSize = Number(size) || 0;
        break;
      }
      case 'Tr':
        now.textMode = (operation.numbers[0] ?? 0) & 7;
        break;
      case 'Tc':
        now.letterSpace = operation.numbers[0] ?? 0;
        break;
      case 'Tw':
        now.wordSpace = operation.numbers[0] ?? 0;
        break;
      case 'Tz':
        now.stretch = (operation.numbers[0] ?? 100) / 100;
        break;
      case 'TL':
        now.leading = operation.numbers[0] ?? 0;
        break;
      case 'TD':
        now.leading = -(operation.numbers[1] ?? 0);
        break;
      case 'Ts':
        now.rise = operation.numbers[0] ?? 0;
        break;
      case '"': {
        const [wordSpace = 0, letterSpace = 0] = operation.numbers;
        Object.assign(now, { wordSpace, letterSpace });
        break;
      }
    }
  }

  /** What a `gs` changes. */
  settingsOf({ operands }: Operation): Partial<State<Ink, Font>> {
    const name = String(operands[0]);
    let settings = this.#settings.get(name);
    if (!settings) {
      settings = this.#readSettings(resourceNamed(this.#resources, 'ExtGState', name));
      this.#settings.set(name, settings);
    }
    return settings;
  }

  #fontNamed(name: string): Font | null {
    let font = this.#fonts.get(name);
    if (font === undefined) {
      font = this.#readFont(resourceNamed(this.#resources, 'Font', name));
      this.#fonts.set(name, font);
    }
    return font;
  }

  #readFont(font: mupdf.PDFObject): Font | null {
    return (font.isDictionary() && this.#fontOf?.(font)) || null;
  }

  #readSettings(settings: mupdf.PDFObject): Partial<State<Ink, Font>> {
    if (!settings.isDictionary()) return {};
    const [width, dashes, font] = [settings.get('LW'), settings.get('D'), settings.get('Font')];
    const [strokes, fills, overprintMode] = [settings.get('OP'), settings.get('op'), settings.get('OPM')];
    const fillRule = fills.isBoolean() ? fills : strokes;
    const modes = settings.get('BM');
    const blendMode = (modes.isArray() ? modes.get(0) : modes).asName();
    return {
      ...(width.isNumber() && { lineWidth: width.asNumber() }),
      ...(dashes.isArray() && { dashes: numbersIn(dashes.get(0)), dashStart: dashes.get(1).asNumber() }),
      ...(font.isArray() && { font: this.#readFont(font.get(0)), fontSize: font.get(1).asNumber() }),
      ...(blendMode && { blendMode: blendMode === 'Compatible' ? 'Normal' : blendMode }),
      ...(strokes.isBoolean() && { overprintsStroke: strokes.asBoolean() }),
      ...(fillRule.isBoolean() && { overprintsFill: fillRule.asBoolean() }),
      ...(overprintMode.isNumber() && { overprintMode: overprintMode.asNumber() }),
    };
  }
}

const onlyNumbers = (list: PdfValue | undefined) =>
  Array.isArray(list) ? list.filter((value) => typeof value === 'number') : [];
const numbersIn = (list: mupdf.PDFObject) => entriesOf(list).map((entry) => entry.asNumber());
