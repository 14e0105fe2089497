/*
 * Runs the glyph programs of a Compact Font Format table and writes each glyph as a TrueType
 * outline. Subroutines and scale are looked up once per font; each outline then gets its own pen
 * and interpreter. The interpreter gathers operands on a stack and hands relative moves, lines and
 * cubic curves to the pen. The pen adds them up unrounded, splits the cubics into quadratics and
 * collects the contours that are written at the end.
 */
import { CompactFont, type Range } from '../pdf/CompactFont.ts';
import { type Contour, writeOutline } from './writeOutline.ts';

const PRIVATE = 18;
const SUBROUTINES = 19;
/**
 * Operators of two bytes, 12 and another, have 1200 plus the second as their key: 12 7 is 1207.
 */
const MATRIX = 1207;
const FONTS = 1236;
const FONT_OF_GLYPH = 1237;

/**
 * The glyph's own program is depth 0, so ten subroutines may be nested and the eleventh throws.
 */
const DEEPEST_CALL = 10;

const FINENESS = 4000;
/** How far the new curves may lie from the old ones, in sizes of the font. */
export const TOLERANCE = `1/${FINENESS} em`;

/** Draws the glyphs of a font in the Compact Font Format as TrueType does, with curves of another kind. */
export class CompactOutlines {
  readonly #font: CompactFont;
  readonly #glyphs: Range[];
  readonly #global: Range[];
  readonly #local: Range[][];
  readonly #scale: number;
  readonly #unitsPerEm: number;

  constructor(program: Buffer, unitsPerEm: number) {
    const font = new CompactFont(program);
    this.#font = font;
    this.#glyphs = font.glyphs;
    this.#global = font.globalSubroutines;
    // A font made of several keeps private data for each of them; otherwise the top dictionary
    // serves as the only one.
    const fonts = font.entries.has(FONTS)
      ? font.index(font.valueOf(FONTS)).items.map((range) => font.dictionary(range))
      : [font.entries];
    this.#local = fonts.map((entries) => {
      const [size = 0, start = 0] = entries.get(PRIVATE) ?? [];
      // Subroutines are found relative to the private dictionary, hence `start + offset`. A font
      // without them gets an empty list, which keeps the lists in step with the font numbers.
      const [offset] = font.dictionary([start, start + size]).get(SUBROUTINES) ?? [];
      return offset ? font.index(start + offset).items : [];
    });
    this.#unitsPerEm = unitsPerEm;
    // Without a matrix the format means 0.001, so 1000 units per em give a scale of 1 and 2048
    // give 2.048. The one factor serves both axes.
    this.#scale = (font.entries.get(MATRIX)?.[0] ?? fonts[0]?.get(MATRIX)?.[0] ?? 0.001) * unitsPerEm;
  }

  outlineOf(glyph: number): Buffer {
    // The tolerance is in units of the result: 0.25 at 1000 units per em.
    const pen = new Pen(this.#scale, this.#unitsPerEm / FINENESS);
    const program = this.#glyphs[glyph];
    // A glyph number beyond the font's draws nothing and leaves the contours empty.
    if (program)
      new Interpreter(this.#font.data, this.#global, this.#local[this.#fontOf(glyph)] ?? [], pen).run(program);
    return writeOutline(pen.contours);
  }

  #fontOf(glyph: number): number {
    const start = this.#font.valueOf(FONT_OF_GLYPH);
    const { data } = this.#font;
    if (!start) return 0;
    // Format 0 has one byte for each glyph, right after the format byte.
    if (data[start] === 0) return data[start + 1 + glyph]!;
    let at = start + 3;
    // Otherwise ranges of three bytes follow: first glyph, then font. The start of the next range
    // is at `at + 3`, and a closing glyph number ends the last one. With ranges from 0 and 50 and
    // a closing 100, glyph 60 moves on once and stops, as 100 is greater.
    while (data.readUInt16BE(at + 3) <= glyph) at += 3;
    return data[at + 2]!;
  }
}

/** Collects contours and replaces each cubic curve by as many quadratic ones as come close enough. */
class Pen {
  readonly contours: Contour[] = [];
  readonly #scale: number;
  readonly #tolerance: number;
  #x = 0;
  #y = 0;

  constructor(scale: number, tolerance: number) {
    this.#scale = scale;
    this.#tolerance = tolerance;
  }

  move(dx: number, dy: number): void {
    this.#x += dx;
    this.#y += dy;
    this.contours.push([this.#point(this.#x, this.#y, true)]);
  }

  line(dx: number, dy: number): void {
    this.#x += dx;
    this.#y += dy;
    this.#add(this.#x, this.#y, true);
  }

  curve(dx1: number, dy1: number, dx2: number, dy2: number, dx3: number, dy3: number): void {
    const [x0, y0] = [this.#x, this.#y];
    const [x1, y1] = [x0 + dx1, y0 + dy1];
    const [x2, y2] = [x1 + dx2, y1 + dy2];
    const [x3, y3] = [x2 + dx3, y2 + dy3];
    // This is zero when the cubic is really a quadratic; the larger it is, the worse a single
    // quadratic fits.
    const bend = Math.hypot(x3 - 3 * x2 + 3 * x1 - x0, y3 - 3 * y2 + 3 * y1 - y0) * this.#scale;
    // The error of one quadratic is bend × √3 / 36 and falls with the cube of the number of parts.
    // A bend of 100 at a tolerance of 0.25 gives the cube root of 19.2, about 2.7, so 3 parts.
    const parts = Math.max(1, Math.ceil(Math.cbrt((bend * Math.sqrt(3)) / 36 / this.#tolerance)));
    for (let part = 0; part < parts; part++) {
      const [from, to] = [part / parts, (part + 1) / parts];
      // Where the tangents at both ends of the part meet, or nearly so.
      const corner = (p0: number, p1: number, p2: number, p3: number) => {
        const slope = (t: number) => 3 * ((1 - t) ** 2 * (p1 - p0) + 2 * (1 - t) * t * (p2 - p1) + t ** 2 * (p3 - p2));
        const step = (to - from) / 4;
        return (pointAt(from, p0, p1, p2, p3) + pointAt(to, p0, p1, p2, p3)) / 2 + step * (slope(from) - slope(to));
      };
      this.#add(corner(x0, x1, x2, x3), corner(y0, y1, y2, y3), false);
      this.#add(pointAt(to, x0, x1, x2, x3), pointAt(to, y0, y1, y2, y3), true);
    }
    // Goes on from the exact end, not from the rounded point, so that rounding errors don't add up
    // along a contour.
    [this.#x, this.#y] = [x3, y3];
  }

  #add(x: number, y: number, isOnCurve: boolean): void {
    // A program may draw before it moves; its contour then begins at the origin.
    if (!this.contours.length) this.contours.push([this.#point(0, 0, true)]);
    this.contours.at(-1)!.push(this.#point(x, y, isOnCurve));
  }

  #point(x: number, y: number, isOnCurve: boolean): Contour[number] {
    return { x: Math.round(x * this.#scale), y: Math.round(y * this.#scale), isOnCurve };
  }
}

const pointAt = (t: number, p0: number, p1: number, p2: number, p3: number) =>
  (1 - t) ** 3 * p0 + 3 * (1 - t) ** 2 * t * p1 + 3 * (1 - t) * t ** 2 * p2 + t ** 3 * p3;

/** The operators of glyphs by the names that the format gives them. */
const DO = {
  hstem: 1,
  vstem: 3,
  vmoveto: 4,
  rlineto: 5,
  hlineto: 6,
  vlineto: 7,
  rrcurveto: 8,
  callsubr: 10,
  return: 11,
  escape: 12,
  endchar: 14,
  hstemhm: 18,
  hintmask: 19,
  cntrmask: 20,
  rmoveto: 21,
  hmoveto: 22,
  vstemhm: 23,
  rcurveline: 24,
  rlinecurve: 25,
  vvcurveto: 26,
  hhcurveto: 27,
  callgsubr: 29,
  vhcurveto: 30,
  hvcurveto: 31,
};

/** These follow `escape`. */
const FLEX = { hflex: 34, flex: 35, hflex1: 36, flex1: 37 };

/** Among the operators, but it begins a number of two bytes. */
const SHORT = 28;

/** Carries out the small programs that draw glyphs. */
class Interpreter {
  readonly #data: Buffer;
  readonly #global: Range[];
  readonly #local: Range[];
  readonly #pen: Pen;
  #stack: number[] = [];
  /**
   * Counted over the whole glyph, subroutines included, because the length of a mask depends on
   * it.
   */
  #hints = 0;

  constructor(data: Buffer, global: Range[], local: Range[], pen: Pen) {
    this.#data = data;
    this.#global = global;
    this.#local = local;
    this.#pen = pen;
  }

  /** Answers whether the glyph goes on after a subroutine. */
  run([start, end]: Range, depth = 0): boolean {
    if (depth > DEEPEST_CALL) throw new Error('Subroutines call each other without end');
    const data = this.#data;
    for (let position = start; position < end; ) {
      const byte = data[position++]!;
      if (byte >= 32 || byte === SHORT) {
        position = this.#push(byte, position);
        continue;
      }
      switch (byte) {
        case DO.callsubr:
        case DO.callgsubr: {
          const subroutines = byte === DO.callsubr ? this.#local : this.#global;
          // Calls state the number less a bias that depends on how many subroutines there are:
          // among 500, the operand -107 calls the first. The stack isn't cleared here, since a
          // subroutine may use operands that its caller left.
          const bias = subroutines.length < 1240 ? 107 : subroutines.length < 33900 ? 1131 : 32768;
          const subroutine = subroutines[this.#stack.pop()! + bias];
          // An `endchar` inside a subroutine ends the whole glyph, so false is passed up through
          // every caller.
          if (subroutine && !this.run(subroutine, depth + 1)) return false;
          break;
        }
        case DO.return:
          return true;
        case DO.endchar:
          return false;
        case DO.hintmask:
        case DO.cntrmask:
          // Operands still waiting before a mask are stem hints without an operator of their own.
          // They must be counted first: the mask has one bit a hint, in whole bytes, so 9 hints
          // skip 2 bytes. A wrong count would read mask bytes as operators.
          this.#hints += this.#stack.length >> 1;
          this.#stack = [];
          position += (this.#hints + 7) >> 3;
          break;
        case DO.escape:
          this.#flex(data[position++]!);
          this.#stack = [];
          break;
        default:
          this.#draw(byte);
          this.#stack = [];
      }
    }
    return true;
  }

  #push(byte: number, at: number): number {
    const data = this.#data;
    // Small numbers take one byte: 139 is 0 and 246 is 107. Two bytes reach from 108 (247, 0) to
    // 1131 and from -108 (251, 0) to -1131. After 255 comes a fraction in sixteenths of 1/4096,
    // that is, 32 bits divided by 65536.
    if (byte === SHORT) this.#stack.push(data.readInt16BE(at));
    else if (byte < 247) this.#stack.push(byte - 139);
    else if (byte < 251) this.#stack.push((byte - 247) * 256 + data[at]! + 108);
    else if (byte < 255) this.#stack.push(-(byte - 251) * 256 - data[at]! - 108);
    else this.#stack.push(data.readInt32BE(at) / 65536);
    // Answers the position after the bytes that belong to the number.
    return at + (byte === SHORT ? 2 : byte === 255 ? 4 : byte < 247 ? 0 : 1);
  }

  #draw(operator: number): void {
    const [pen, values] = [this.#pen, this.#stack];
    const count = values.length;
    const curve = (at: number) =>
      pen.curve(values[at]!, values[at + 1]!, values[at + 2]!, values[at + 3]!, values[at + 4]!, values[at + 5]!);
    switch (operator) {
      case DO.hstem:
      case DO.vstem:
      case DO.hstemhm:
      case DO.vstemhm:
        // Hints come in pairs; the shift drops the odd value of a width before them.
        this.#hints += count >> 1;
        break;
      // The first may have the glyph's width before it.
      case DO.rmoveto:
        pen.move(values[count - 2]!, values[count - 1]!);
        break;
      case DO.hmoveto:
        pen.move(values[count - 1]!, 0);
        break;
      case DO.vmoveto:
        pen.move(0, values[count - 1]!);
        break;
      case DO.rlineto:
        for (let at = 0; at + 1 < count; at += 2) pen.line(values[at]!, values[at + 1]!);
        break;
      case DO.hlineto:
      case DO.vlineto:
        for (const [at, value] of values.entries()) {
          // Directions alternate: `vlineto` with 10 and 20 goes up 10, then right 20.
          if ((at % 2 === 0) === (operator === DO.hlineto)) pen.line(value, 0);
          else pen.line(0, value);
        }
        break;
      case DO.rrcurveto:
        for (let at = 0; at + 5 < count; at += 6) curve(at);
        break;
      case DO.rcurveline: {
        let at = 0;
        // Stops while two values are left for the line: 14 values make two curves and a line.
        for (; at + 7 < count; at += 6) curve(at);
        pen.line(values[at]!, values[at + 1]!);
        break;
      }
      case DO.rlinecurve: {
        let at = 0;
        // Stops while six values are left for the curve: 10 values make two lines and a curve.
        for (; at + 7 < count; at += 2) pen.line(values[at]!, values[at + 1]!);
        curve(at);
        break;
      }
      case DO.vvcurveto:
      case DO.hhcurveto: {
        // One value beyond the groups of four comes first and bends only the first curve's start
        // aside; the loop sets it back to 0.
        let aside = count % 4 ? values[0]! : 0;
        for (let at = count % 4 ? 1 : 0; at + 3 < count; at += 4, aside = 0) {
          const [a, b, c, d] = values.slice(at, at + 4) as [number, number, number, number];
          if (operator === DO.vvcurveto) pen.curve(aside, a, b, c, 0, d);
          else pen.curve(a, aside, b, c, d, 0);
        }
        break;
      }
      case DO.vhcurveto:
      case DO.hvcurveto: {
        let isHorizontal = operator === DO.hvcurveto;
        for (let at = 0; at + 3 < count; at += 4, isHorizontal = !isHorizontal) {
          const [a, b, c, d] = values.slice(at, at + 4) as [number, number, number, number];
          // Curves start and end along an axis, in turns. Only the last may end aslant, by a fifth
          // value: of 9 values, the second curve takes the ninth.
          const last = count - at === 5 ? values[at + 4]! : 0;
          if (isHorizontal) pen.curve(a, 0, b, c, last, d);
          else pen.curve(0, a, b, c, d, last);
        }
        break;
      }
    }
  }

  #flex(operator: number): void {
    const pen = this.#pen;
    const [a = 0, b = 0, c = 0, d = 0, e = 0, f = 0, g = 0, h = 0, i = 0, j = 0, k = 0, l = 0] = this.#stack;
    switch (operator) {
      case FLEX.hflex:
        pen.curve(a, 0, b, c, d, 0);
        // Taking `c` back brings the end to the height of the start.
        pen.curve(e, 0, f, -c, g, 0);
        break;
      case FLEX.flex:
        pen.curve(a, b, c, d, e, f);
        pen.curve(g, h, i, j, k, l);
        break;
      case FLEX.hflex1:
        pen.curve(a, b, c, d, e, 0);
        pen.curve(f, 0, g, h, i, -(b + d + h));
        break;
      case FLEX.flex1: {
        // Sums the first five steps. The last value goes along the longer direction, and the other
        // returns to where it began: after 50 across and 3 up, the final step is `k` across and 3
        // down.
        const [dx, dy] = [a + c + e + g + i, b + d + f + h + j];
        const isWide = Math.abs(dx) > Math.abs(dy);
        pen.curve(a, b, c, d, e, f);
        pen.curve(g, h, i, j, isWide ? k : -dx, isWide ? -dy : k);
        break;
      }
      default:
        throw new Error(`Operator ${operator} of this font is not known`);
    }
  }
}
