import { comparePages } from '../rewrite/comparePages.ts';
import { FixFailure } from '../rewrite/FixFailure.ts';
import type { Revised } from '../rewrite/Revisions.ts';

interface Limits {
  /** Of the pixels that differ greatly, in per cent. */
  mostOver: number;
  /** From which difference on a pixel counts among them. */
  great?: number;
}

/** Throws when a page, counted from 1, comes out of a press in other colours than before. */
export function proveColors(
  files: Revised,
  pages: readonly number[],
  { mostOver, ...comparing }: Limits,
  onProgress: (done: number, total: number) => void,
): void {
  let done = 0;
  const onPage = ({ over }: { over: number }) => {
    onProgress(++done, pages.length);
    if (over > mostOver) throw new FixFailure('render_mismatch', '보정 전후 그림이 다름');
  };
  comparePages(files, pages, onPage, { asProof: true, ...comparing });
}
