import type { NfpPair } from '../../shared/geometry/nofit.ts';
import type { PackedPairs } from './messages.ts';
import { unpackPolygons } from './packedPolygons.ts';

export interface BatchFile {
  label: string;
  startIndex: number;
  count: number;
  /** What the batch's process reads. */
  content(): Buffer;
}

/** Cuts the pairs into batches. An outline is written as text once, however many pairs share it. */
export function batchFiles({ outlines, pairs }: PackedPairs, size: number, nfpEngine: string): BatchFile[] {
  const polygons = unpackPolygons({ ...outlines, coordinates: outlines.coordinates.map(rounded) });
  const member = (opening: string) => {
    const texts = new Map<number, Buffer>();
    return (index: number): Buffer => {
      let text = texts.get(index);
      if (!text) texts.set(index, (text = Buffer.from(`${opening}${JSON.stringify(polygons[index] ?? null)}`)));
      return text;
    };
  };
  const memberA = member('{"A":');
  const memberB = member(',"B":');

  const batches: BatchFile[] = [];
  for (let startIndex = 0; startIndex < pairs.length; startIndex += size) {
    const batch = pairs.slice(startIndex, startIndex + size);
    const label = String(batches.length);
    const content = () => {
      const facts = JSON.stringify({ batchLabel: label, startIndex, nfpEngine }).slice(1);
      const text = batch.flatMap(({ A, B, rest }, at) => {
        const others = JSON.stringify({ inside: false, ...rest }).slice(1);
        return [memberA(A), memberB(B), Buffer.from(`,${others}${at < batch.length - 1 ? ',' : ''}`)];
      });
      return Buffer.concat([Buffer.from('{"pairs":['), ...text, Buffer.from(`],${facts}`)]);
    };
    batches.push({ label, startIndex, count: batch.length, content });
  }
  return batches;
}

/** Answers are rounded far more coarsely, and the process reads the shorter numbers in half the time. */
function rounded(coordinate: number): number {
  return Math.round(coordinate * 1e9) / 1e9;
}

/** Outlines by their text: the no-fit module prepares an outline once and knows the same list when it comes again. */
const known = new Map<string, NfpPair['A']>();
const MOST_KNOWN = 1000;

export function readBatchFile(text: string): { pairs: NfpPair[]; startIndex: number; nfpEngine?: string } {
  if (known.size > MOST_KNOWN) known.clear();
  const outlines: NfpPair['A'][] = [];
  // Only plain lists of points are taken out; an outline with children is read with the rest.
  const shortened = text.replace(/"([AB])":(\[[^[\]]*\])/g, (_, name: string, list: string) => {
    let outline = known.get(list);
    if (!outline) known.set(list, (outline = JSON.parse(list) as NfpPair['A']));
    return `"${name}":"${outlines.push(outline) - 1}"`;
  });
  const file = JSON.parse(shortened);
  const outlineOf = (member: unknown) => (typeof member === 'string' ? outlines[Number(member)] : member);
  const pairs = file.pairs.map((pair: NfpPair) => ({ ...pair, A: outlineOf(pair.A), B: outlineOf(pair.B) }));
  return { ...file, pairs };
}
