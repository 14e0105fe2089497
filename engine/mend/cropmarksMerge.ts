import type { StructureAction } from '../../app/shared/intake/fixCommands.ts';
import { Layers } from '../inspect/Layers.ts';
import { editContent } from '../pdf/contentStream.ts';
import type * as mupdf from '../pdf/mupdf.ts';
import { resourceNamed } from '../pdf/objects.ts';
import { editContents } from '../rewrite/editContents.ts';
import { dropLayers } from './dropLayers.ts';

/**
 * Makes the crop marks that were added to a finished PDF part of its pages: preflight programs take out the layer of
 * such marks.
 */
export function mergeCropMarks(pdf: mupdf.PDFDocument): StructureAction[] {
  const layers = new Layers(pdf);
  const merged = new Set<number>();
  /** Each as often as it is drawn. */
  const freed: mupdf.PDFObject[] = [];
  let regions = 0;
  const isMerged = (layer: mupdf.PDFObject) => {
    const found = layers.find(layer);
    if (!found?.isPrinterMarks || found.isHidden) return false;
    for (const group of found.names.keys()) merged.add(group);
    return true;
  };

  const pages = editContents(pdf, ({ content, resources }) => {
    /** For each piece that is marked in any way, whether it is one of the crop marks. */
    const marked: boolean[] = [];
    const before = freed.length;
    const edited = editContent(content, (operation) => {
      switch (operation.operator) {
        case 'BMC':
          marked.push(false);
          return undefined;
        case 'BDC': {
          const [tag, name] = operation.operands;
          const isMark = tag === '/OC' && isMerged(resourceNamed(resources, 'Properties', name));
          marked.push(isMark);
          if (isMark) regions++;
          return isMark ? '' : undefined;
        }
        case 'EMC':
          return marked.pop() ? '' : undefined;
        case 'Do': {
          const object = resourceNamed(resources, 'XObject', operation.operands[0]);
          if (object.isStream() && isMerged(object.get('OC'))) freed.push(object);
          return undefined;
        }
      }
      return undefined;
    });
    return edited === content && freed.length === before ? undefined : edited;
  });
  for (const object of freed) object.delete('OC');
  if (!pages.length) return [];
  dropLayers(pdf, merged);
  const counts = { count: pages.length, pages, regions, dos: freed.length, ocgs: merged.size };
  return [{ fix: 'cropmarks_merge', kind: 'cropmarks_merged', ...counts }];
}
