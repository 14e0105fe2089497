import type { PDFDocumentProxy } from 'pdfjs-dist';
import { expect, it } from 'vitest';
import { PdfCache } from './PdfCache.ts';

/** Notes what it opens and what is destroyed. */
function cacheWithLog() {
  const log: string[] = [];
  let isReadable = true;
  const cache = new PdfCache(async (path) => {
    log.push(`open ${path}`);
    if (!isReadable) throw new Error('unreadable');
    return { loadingTask: { destroy: async () => void log.push(`close ${path}`) } } as unknown as PDFDocumentProxy;
  });
  const load = async (...asked: [path: string, version?: string][]) => {
    for (const args of asked) await cache.load(...args);
    // Empties the log as it is read, so each expectation sees only the events since the last one.
    return log.splice(0);
  };
  return { cache, load, log, setReadable: (on: boolean) => (isReadable = on) };
}

it('closes what has been written anew, and of seven the one opened first', async () => {
  const { load } = cacheWithLog();
  expect(await load(['a', '1'], ['ab', '1'], ['a', '1'])).toEqual(['open a', 'open ab']);
  expect(await load(['a', '2'])).toEqual(['open a', 'close a']);
  // Four more make six with `ab` and the second `a`; `ab` is still open, as closing goes by `a|`,
  // not `a`.
  expect(await load(['c'], ['d'], ['e'], ['f'], ['ab', '1'])).toEqual(['open c', 'open d', 'open e', 'open f']);
  expect(await load(['g'])).toEqual(['open g', 'close ab']);
});

it('tries again what could not be opened', async () => {
  const { cache, load, log, setReadable } = cacheWithLog();
  setReadable(false);
  await expect(cache.load('a')).rejects.toThrow('unreadable');
  setReadable(true);
  log.length = 0;
  expect(await load(['a'])).toEqual(['open a']);
});
