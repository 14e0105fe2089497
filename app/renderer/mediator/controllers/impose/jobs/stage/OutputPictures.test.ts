import type { PDFDocumentProxy } from 'pdfjs-dist';
import { expect, it, vi } from 'vitest';
import { drawInTime, operationsFilter } from '../../../../../pdf/drawInTime.ts';
import { pdfCache } from '../../preview/PdfCache.ts';
import { type Motif, OutputPictures } from './OutputPictures.ts';

const motif = (at: string, draw: Motif['draw'], page = 1): Motif => ({
  output: { path: 'output.pdf', at },
  page,
  look: '',
  draw,
});
const canvas = {} as HTMLCanvasElement;

it('opens no earlier output once more: that would close the one on the stage', async () => {
  const load = vi.spyOn(pdfCache, 'load').mockResolvedValue({} as PDFDocumentProxy);
  const pictures = new OutputPictures();
  const [earlier, now] = ['1', '2'].map((at) => motif(at, async () => canvas)) as [Motif, Motif];
  pictures.keepDecoded(now.output, []);
  expect(await Promise.all([pictures.take(now), pictures.take(earlier)])).toEqual([canvas, null]);
  expect(load.mock.calls).toEqual([['output.pdf', '2']]);
});

it.each([
  { name: 'closes a PDF that is never drawn to its end, and leaves it alone from then on', seconds: 30 },
  { name: 'gives it more time while nobody sees the window', hidden: true, seconds: 60 },
  { name: 'gives it more time when the window is hidden meanwhile', isHiddenLater: true, seconds: 60 },
])('$name', async ({ hidden = false, isHiddenLater = hidden, seconds }) => {
  vi.useFakeTimers();
  const page = Object.assign(new EventTarget(), { hidden });
  vi.stubGlobal('document', page);
  const pdf = { loadingTask: { destroy: vi.fn(async () => undefined) } } as unknown as PDFDocumentProxy;
  const load = vi.spyOn(pdfCache, 'load').mockClear().mockResolvedValue(pdf);
  const drawing = { promise: new Promise<void>(() => {}), cancel: vi.fn() };
  const endless = (page: number) => motif('1', () => drawInTime(pdf, drawing).then(() => canvas), page);
  const pictures = new OutputPictures();
  const picture = pictures.take(endless(1));
  await vi.advanceTimersByTimeAsync(3000);
  page.hidden = isHiddenLater;
  await vi.advanceTimersByTimeAsync(seconds * 1000 - 3001);
  expect(drawing.cancel).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(1);
  expect([await picture, await pictures.take(endless(2))]).toEqual([null, null]);
  expect([drawing.cancel, pdf.loadingTask.destroy, load].map((each) => vi.mocked(each).mock.calls.length)).toEqual([
    1, 1, 1,
  ]);
  expect(pictures.isEndless(endless(1).output)).toBe(true);
  vi.useRealTimers();
});

it('closes a PDF at once when a page of it would take all memory', async () => {
  vi.stubGlobal('document', { hidden: true });
  const pdf = { loadingTask: { destroy: vi.fn(async () => undefined) } } as unknown as PDFDocumentProxy;
  vi.spyOn(pdfCache, 'load').mockResolvedValue(pdf);
  const operations = async () => {
    for (let index = 0; operationsFilter(index); index += 1);
  };
  const endless = motif('1', () => drawInTime(pdf, { promise: operations(), cancel: vi.fn() }).then(() => canvas));
  const pictures = new OutputPictures();
  expect(await pictures.take(endless)).toBeNull();
  expect(pictures.isEndless(endless.output)).toBe(true);
  expect(pdf.loadingTask.destroy).toHaveBeenCalledOnce();
});
