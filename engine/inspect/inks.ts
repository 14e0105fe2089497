import iconv from 'iconv-lite';
import type * as mupdf from '../pdf/mupdf.ts';
import { entriesOf } from '../pdf/objects.ts';

/** What a colour space prints with. */
export interface Ink {
  /** One for each amount that a colour names; the process inks and marks for all plates are left empty. */
  spots: readonly string[];
  isRgb: boolean;
}

export const PROCESS: Ink = { spots: [], isRgb: false };
export const RGB: Ink = { spots: [], isRgb: true };

/** Printed with the inks that are there anyway, on all plates at once, or not at all. */
const NO_SPOT = new Set(['Cyan', 'Magenta', 'Yellow', 'Black', 'All', 'None']);
const DEEPEST_SPACE = 5;

export function readInk(space: mupdf.PDFObject, depth = 0): Ink {
  const kind = space.isArray() ? space.get(0).asName() : space.asName();
  const inner = (at: number) =>
    depth < DEEPEST_SPACE && space.isArray() ? readInk(space.get(at), depth + 1) : PROCESS;
  switch (kind) {
    case 'DeviceRGB':
    case 'CalRGB':
    case 'RGB':
      return RGB;
    case 'ICCBased':
      return space.isArray() && space.get(1, 'N').asNumber() === 3 ? RGB : PROCESS;
    case 'Indexed':
    case 'I':
    case 'Pattern':
      return inner(1);
    case 'Separation':
    case 'DeviceN': {
      const names = space.get(1);
      const spots = (names.isArray() ? entriesOf(names) : [names]).map(nameOfInk);
      return { spots: spots.map((name) => (NO_SPOT.has(name) ? '' : name)), isRgb: false };
    }
  }
  return PROCESS;
}

const IS_KOREAN = /^([\0-\x7f]|[\xa1-\xfe]{2})*$/;

/** Older programs write names in the encoding of their system, which here is mostly Korean, and else Japanese. */
function nameOfInk(object: mupdf.PDFObject): string {
  const name = object.asName();
  if (!name.includes('\ufffd')) return name.normalize('NFC');
  const escaped = object.toString(true, true).slice(1);
  const bytes = escaped.replace(/#([0-9a-f]{2})/gi, (_, hex) => String.fromCharCode(Number.parseInt(hex, 16)));
  return iconv.decode(Buffer.from(bytes, 'latin1'), IS_KOREAN.test(bytes) ? 'cp949' : 'shift_jis');
}
