import type { NoFit } from '../../shared/geometry/nofit.ts';

/** What a no-fit polygon in the cache belongs to; an inner fit has `inside` true and A −1. */
export interface NfpKey {
  A: number;
  B: number;
  inside: boolean;
  Arotation: number;
  Brotation: number;
}

/** No-fit polygons by the text of their key. */
export type NfpCache = Map<string, NoFit | null>;

/** Keys are compared as text: the order of the members counts. */
export function nfpKey({ A, B, inside, Arotation, Brotation }: NfpKey): string {
  return JSON.stringify({ A, B, inside, Arotation, Brotation });
}

/** Null for a foreign text. */
export function readNfpKey(text: string): NfpKey | null {
  try {
    return JSON.parse(text) as NfpKey | null;
  } catch {
    return null;
  }
}

/** Told from the text alone: the bin stands in the place of part A. */
export function isInnerFit(text: string): boolean {
  return text.startsWith('{"A":-1,');
}
