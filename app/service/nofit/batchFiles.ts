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
  const polygons = unpackPolygons(outlines);
  const texts: Buffer[] = [];
  const outline = (index: number) => (texts[index] ??= Buffer.from(JSON.stringify(polygons[index])));
  const pairText = ({ A, B, rest }: PackedPairs['pairs'][number]): Buffer[] => {
    const parts: Buffer[] = [Buffer.from(JSON.stringify(rest).slice(0, -1))];
    let empty = parts[0]!.length === 1;
    for (const [name, index] of [
      ['A', A],
      ['B', B],
    ] as const) {
      if (index < 0) continue;
      parts.push(Buffer.from(`${empty ? '' : ','}"${name}":`), outline(index));
      empty = false;
    }
    return [...parts, Buffer.from('}')];
  };

  const batches: BatchFile[] = [];
  for (let startIndex = 0; startIndex < pairs.length; startIndex += size) {
    const batch = pairs.slice(startIndex, startIndex + size);
    const label = String(batches.length);
    const content = () => {
      const facts = JSON.stringify({ batchLabel: label, startIndex, nfpEngine });
      const list = batch.flatMap((pair, at) => (at > 0 ? [Buffer.from(','), ...pairText(pair)] : pairText(pair)));
      return Buffer.concat([Buffer.from('{"pairs":['), ...list, Buffer.from(`],${facts.slice(1)}`)]);
    };
    batches.push({ label, startIndex, count: batch.length, content });
  }
  return batches;
}
