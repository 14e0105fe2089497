import type { StructureAction } from '../../app/shared/intake/fixCommands.ts';
import type * as mupdf from '../pdf/mupdf.ts';
import { entriesOf, pagesOf } from '../pdf/objects.ts';

/**
 * Takes out what Illustrator keeps in a page to open the file again as its own. It would show that in place of what
 * was mended, and the data can be larger than all pages together.
 */
export function stripIllustratorData(pdf: mupdf.PDFDocument): StructureAction[] {
  const pages: number[] = [];
  const sizes = new Map<number, number>();
  for (const [index, page] of pagesOf(pdf).entries()) {
    const pieces = page.get('PieceInfo');
    if (!pieces.isDictionary() || pieces.get('Illustrator').isNull()) continue;
    const data = entriesOf(pieces.get('Illustrator', 'Private')).filter((entry) => entry.isStream());
    for (const stream of data) sizes.set(stream.asIndirect(), stream.get('Length').asNumber());
    pieces.delete('Illustrator');
    if (!entriesOf(pieces).length) page.delete('PieceInfo');
    pages.push(index + 1);
  }
  if (!pages.length) return [];
  const bytes = [...sizes.values()].reduce((sum, size) => sum + size, 0);
  return [{ fix: 'illustrator_strip', kind: 'ai_private_removed', count: pages.length, pages, bytes }];
}
