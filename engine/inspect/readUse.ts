import type { PrintedAnnotations } from './annotations.ts';
import type { ContentReader } from './ContentReader.ts';
import { DocumentUse } from './DocumentUse.ts';
import type { FoundPage } from './pageTree.ts';
import { steadyTime } from './steadyTime.ts';

interface Reading {
  /** As `steadyTime` tells it. Pages that are not read by then count as incomplete. */
  until?: number;
  onPage(number: number): void;
}

/** Reads what the pages use, with the comments and fields that are printed on them. */
export function readUse(
  pages: readonly FoundPage[],
  reader: ContentReader,
  annotations: PrintedAnnotations,
  { until = Number.POSITIVE_INFINITY, onPage }: Reading,
): DocumentUse {
  const use = new DocumentUse();
  for (const { number, object } of pages) {
    if (!object) continue;
    onPage(number);
    if (steadyTime() > until) {
      use.incomplete.push(number);
      continue;
    }
    const usage = reader.readPage(object);
    annotations.read(object, number, reader, usage);
    use.addPage(number, usage);
  }
  return use;
}
