import { emptyTables } from '../fonts/emptyFont.ts';
import { writeTables } from '../fonts/writeTables.ts';

const integer = (value: number) => [28, (value >> 8) & 255, value & 255];
const entry = (value: number, ...operator: number[]) => [...integer(value), ...operator];

function index(...items: (readonly number[])[]): number[] {
  if (!items.length) return [0, 0];
  let end = 1;
  const ends = items.map((item) => (end += item.length));
  return [0, items.length, 2, ...[1, ...ends].flatMap((at) => [at >> 8, at & 255]), ...items.flat()];
}

/** The same in an OpenType file, whose readers may choose glyphs by their places as well. */
export function openTypeFont(numbers: readonly number[]): Buffer {
  const file = writeTables({ 'CFF ': compactFont(numbers), ...emptyTables() });
  file.write('OTTO');
  return file;
}

/** A font in the Compact Font Format that knows its glyphs by these numbers. The glyphs are bars, each one higher. */
export function compactFont(numbers: readonly number[]): Buffer {
  const bar = (height: number) => [
    ...[...integer(0), ...integer(0), 21],
    ...[...integer(height), ...integer(400), ...integer(-height), 7],
    14,
  ];
  const glyphs = index([14], ...numbers.map((_, at) => bar(200 * (at + 1))));
  const charset = [0, ...numbers.flatMap((number) => [number >> 8, number & 255])];
  const fontOfGlyph = [0, ...new Array(numbers.length + 1).fill(0)];
  const settings = entry(600, 20);
  const build = (start: number) => {
    const choice = start + charset.length;
    const shapes = choice + fontOfGlyph.length;
    const fonts = shapes + glyphs.length;
    const font = [...integer(settings.length), ...entry(0, 18)];
    const end = fonts + index(font).length;
    font.splice(3, 3, ...integer(end));
    const top = [
      ...[...integer(0), ...integer(0), ...entry(0, 12, 30)], // Glyphs have numbers.
      ...entry(start, 15),
      ...entry(shapes, 17),
      ...entry(fonts, 12, 36),
      ...entry(choice, 12, 37),
    ];
    const head = [1, 0, 4, 4, ...index([65]), ...index(top), ...index(), ...index()];
    return { head, body: [...charset, ...fontOfGlyph, ...glyphs, ...index(font), ...settings] };
  };
  const { head, body } = build(build(0).head.length);
  return Buffer.from([...head, ...body]);
}
