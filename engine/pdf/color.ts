import type { PdfDictionary, PdfValue } from './values.ts';

export type Cmyk = readonly [cyan: number, magenta: number, yellow: number, black: number];

/** An ink of its own. `substitute` is what shows and prints where the ink is not known. */
export function spotColor(name: string, substitute: Cmyk): PdfValue {
  const tint = { FunctionType: 2, Domain: [0, 1], C0: [0, 0, 0, 0], C1: [...substitute], N: 1 };
  return ['/Separation', `/${name}`, '/DeviceCMYK', tint];
}

/** Graphics state that leaves the other inks below as they are. */
export const OVERPRINT: PdfDictionary = { Type: '/ExtGState', OP: true, op: true, OPM: 1 };
