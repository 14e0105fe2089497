import type { Bridge } from './bridge.ts';
import type { PageFile, PageGlobals } from './dom.ts';

/**
 * Lets `fetch` read local files straight from the disk: their bytes don't pass through the application, and of a
 * large file only what is used is read. Runs in the page and may use nothing from outside itself.
 */
export function fetchLocalFilesDirectly(
  page: PageGlobals,
  localFiles: string,
  openLocalFile: Bridge['openLocalFile'],
): void {
  const { fetch, Request, Response } = page;

  page.fetch = async (target, options) => {
    const request = new Request(target, options);
    if (!request.url.startsWith(localFiles) || request.method !== 'GET') return fetch.call(page, target, options);
    const file = await openLocalFile(request.url);
    const response = file ? answer(file, request.headers.get('range')) : new Response(null, { status: 404 });
    return Object.defineProperty(response, 'url', { value: request.url });
  };

  function answer(file: PageFile, range: string | null): object {
    const [, from = '', to = ''] = /^bytes=(\d*)-(\d*)$/.exec(range ?? '') ?? [];
    if (!from && !to) return responseOf(file, 200, {});
    const start = from ? Number(from) : Math.max(0, file.size - Number(to));
    const end = from && to ? Math.min(file.size, Number(to) + 1) : file.size;
    if (start >= end) return new Response(null, { status: 416, headers: { 'content-range': `bytes */${file.size}` } });
    const part = { 'content-range': `bytes ${start}-${end - 1}/${file.size}` };
    return responseOf(file.slice(start, end, file.type), 206, part);
  }

  function responseOf(content: PageFile, status: number, headers: object): object {
    const type = content.type || 'application/octet-stream';
    const ofFile = { 'accept-ranges': 'bytes', 'content-type': type, 'content-length': `${content.size}` };
    const response = new Response(content, { status, headers: { ...ofFile, ...headers } });
    // The file gives its bytes in half the time that a response made of it takes.
    return Object.defineProperty(response, 'arrayBuffer', { value: () => content.arrayBuffer() });
  }
}
