import type * as mupdf from '../pdf/mupdf.ts';
import { writeTables } from './writeTables.ts';

/** A TrueType program that has nothing but a blank. */
export function emptyFont(pdf: mupdf.PDFDocument): mupdf.PDFObject {
  const program = writeTables({ ...emptyTables(), glyf: Buffer.alloc(4), loca: Buffer.alloc(8) });
  return pdf.addStream(program, { Length1: program.length });
}

/** What every TrueType or OpenType font has besides its outlines. */
export function emptyTables(): Record<'glyf' | 'head' | 'hhea' | 'hmtx' | 'loca' | 'maxp', Buffer> {
  const table = (size: number, ...values: [at: number, value: number][]) => {
    const data = Buffer.alloc(size);
    for (const [at, value] of values) data.writeUInt16BE(value, at);
    return data;
  };
  return {
    glyf: table(0),
    head: table(54, [0, 1], [12, 0x5f0f], [14, 0x3cf5], [18, 1000], [50, 1]),
    hhea: table(36, [0, 1], [4, 800], [34, 1]),
    hmtx: table(4, [0, 1000]),
    loca: table(0),
    maxp: table(32, [0, 1], [4, 1], [14, 1]),
  };
}
