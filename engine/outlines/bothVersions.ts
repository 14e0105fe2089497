import type * as mupdf from '../pdf/mupdf.ts';
import { entriesOf } from '../pdf/objects.ts';
import type { Change } from './ContentOutliner.ts';

/** Holds the entries that a page or an annotation had, until it is settled which ones stay. */
const FORMER = 'MoxtrelFormer';

export function putNew({ object, key, value }: Change): void {
  if (!object.get(FORMER).isDictionary()) object.put(FORMER, {});
  object.get(FORMER).put(key, [object.get(key)]); // In a list, since an entry may have been missing.
  object.put(key, value);
}

/** Leaves a page with its new entries or with its former ones. */
export function settle(page: mupdf.PDFObject, withNew: boolean): void {
  for (const object of [page, ...entriesOf(page.get('Annots'))]) {
    const former = object.isDictionary() ? object.get(FORMER) : object;
    if (!former.isDictionary()) continue;
    if (!withNew) {
      former.forEach((list, key) => {
        if (list.get(0).isNull()) object.delete(key);
        else object.put(key, list.get(0));
      });
    }
    object.delete(FORMER);
  }
}
