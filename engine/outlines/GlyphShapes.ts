import * as mupdf from '../pdf/mupdf.ts';
import { writeNumber } from '../pdf/values.ts';

/** What one letter of a font looks like. Lengths are in parts of the font's size. */
export class GlyphShape {
  /** Left, bottom, right, top of all points, those that only bend curves included. */
  readonly box: mupdf.Rect = [Infinity, Infinity, -Infinity, -Infinity];
  readonly #operators: string[] = [];
  readonly #points: number[] = [];
  #text: string | undefined;

  /** From the path of an SVG drawing in absolute coordinates. */
  constructor(path: string) {
    let [x, y] = [0, 0];
    for (const [, command = '', list = ''] of path.matchAll(/([MLHVCZ])([^MLHVCZ]*)/g)) {
      const numbers = list.match(/[-+]?(?:\d+\.?\d*|\.\d+)(?:e[-+]?\d+)?/g)?.map(Number) ?? [];
      if (command === 'Z') this.#add('h');
      else if (command === 'H') for (x of numbers) this.#add('l', x, y);
      else if (command === 'V') for (y of numbers) this.#add('l', x, y);
      else {
        const step = command === 'C' ? 6 : 2;
        for (let at = 0; at + step <= numbers.length; at += step) {
          const points = numbers.slice(at, at + step);
          [x, y] = points.slice(-2) as [number, number];
          const operator = command === 'C' ? 'c' : command === 'M' && at === 0 ? 'm' : 'l';
          this.#add(operator, ...points);
        }
      }
    }
  }

  /** A blank leaves no ink. */
  get isBlank(): boolean {
    return !this.#points.length;
  }

  /** In whole units, moved by so many of them. */
  draw(x = 0, y = 0): string {
    if (x || y) return this.#write((value, at) => Math.round(value * UNITS) + (at % 2 ? y : x));
    return (this.#text ??= this.#write((value) => Math.round(value * UNITS)));
  }

  transform([a, b, c, d, e, f]: mupdf.Matrix): string {
    const points = this.#points;
    return this.#write((value, at) =>
      at % 2 ? b * points[at - 1]! + d * value + f : a * value + c * points[at + 1]! + e,
    );
  }

  #add(operator: string, ...points: number[]): void {
    this.#operators.push(operator);
    this.#points.push(...points);
    const { box } = this;
    for (let at = 0; at < points.length; at += 2) {
      box[0] = Math.min(box[0], points[at]!);
      box[1] = Math.min(box[1], points[at + 1]!);
      box[2] = Math.max(box[2], points[at]!);
      box[3] = Math.max(box[3], points[at + 1]!);
    }
  }

  /** In one piece: a text that is still put together takes long to copy, and letters are copied often. */
  #write(convert: (value: number, at: number) => number): string {
    const words: string[] = [];
    let at = 0;
    for (const operator of this.#operators) {
      for (const end = at + LENGTHS[operator]!; at < end; at++) words.push(writeNumber(convert(this.#points[at]!, at)));
      words.push(operator);
    }
    return `${words.join(' ')}\n`;
  }
}

/** Into how many units the size of a font is divided: fine enough for letters on posters, and numbers stay short. */
export const UNITS = 4096;

const LENGTHS: Record<string, number> = { m: 2, l: 2, c: 6, h: 0 };

/** More of them come from documents that have fonts of their own on each page. */
const MOST_SHAPES = 20_000;

/** The letters of fonts as drawings, exactly as the PDF library sets them. */
export class GlyphShapes {
  readonly #shapes = new Map<string, GlyphShape>();
  /** Kept while their shapes are: another font could get the same address. */
  readonly #fonts = new Map<number, mupdf.Font>();

  shapeOf(font: mupdf.Font, glyph: number): GlyphShape {
    const key = `${font.pointer} ${glyph}`;
    let shape = this.#shapes.get(key);
    if (!shape) {
      if (this.#shapes.size === MOST_SHAPES) this.#clear();
      this.#fonts.set(Number(font.pointer), font);
      this.#shapes.set(key, (shape = new GlyphShape(drawGlyph(font, glyph))));
    }
    return shape;
  }

  #clear(): void {
    this.#shapes.clear();
    this.#fonts.clear();
  }
}

/** The library gives a glyph's outline away only in this form. */
function drawGlyph(font: mupdf.Font, glyph: number): string {
  const drawing = new mupdf.Buffer();
  const writer = new mupdf.DocumentWriter(drawing, 'svg', 'text=path');
  const device = writer.beginPage([0, 0, 1, 1]);
  const text = new mupdf.Text();
  text.showGlyph(font, mupdf.Matrix.identity, glyph, 0x41);
  device.fillText(text, mupdf.Matrix.identity, mupdf.ColorSpace.DeviceGray, [0], 1);
  writer.endPage();
  writer.close();
  const [, path = ''] = /<path id="font[^>]* d="([^"]*)"/.exec(drawing.asString()) ?? [];
  for (const object of [text, device, writer, drawing]) object.destroy();
  return path;
}
