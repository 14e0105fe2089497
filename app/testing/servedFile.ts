import type { RequestListener } from 'node:http';
import { gzipSync } from 'node:zlib';

/** What a server can do wrong, or differently, when it is asked for a file or for the rest of one. */
export type FileFault =
  /** Sends the whole file, whatever part was asked for. */
  | 'ignoresRange'
  /** Sends the right part under a wrong `content-range`. */
  | 'wrongRange'
  | 'noContentRange'
  /** Answers 416. */
  | 'refusesRange'
  /** Answers 503. */
  | 'unavailable'
  | 'noLength'
  /** Breaks off in the middle. */
  | 'cut'
  /** Stops in the middle and keeps the line open. */
  | 'stalled'
  | 'gzip'
  /** Sends a page that says to come back later. */
  | 'page';

export interface ServedFile {
  readonly content: Uint8Array;
  /** One for each request; after the last the file comes as it should. */
  readonly faults: FileFault[];
}

export function answerWithFile({ content, faults }: ServedFile): RequestListener {
  return (request, response) => {
    const fault = faults.shift();
    if (fault === 'unavailable') return void response.writeHead(503).end();
    if (fault === 'page') {
      return void response.writeHead(200, { 'content-type': 'text/html' }).end('<!doctype html>Back soon');
    }
    const size = content.length;
    const asked = /^bytes=(\d+)-/.exec(request.headers.range ?? '');
    const start = asked && fault !== 'ignoresRange' ? Number(asked[1]) : 0;
    if (fault === 'refusesRange' || (start > 0 && start >= size)) {
      response.writeHead(416, { 'content-range': `bytes */${size}` }).end();
      return;
    }

    const isPart = asked !== null && fault !== 'ignoresRange';
    const first = fault === 'wrongRange' ? start + 1 : start;
    if (isPart && fault !== 'noContentRange') {
      response.setHeader('content-range', `bytes ${first}-${size - 1}/${size}`);
    }
    if (fault === 'gzip') response.setHeader('content-encoding', 'gzip');
    const body = fault === 'gzip' ? gzipSync(content.subarray(start)) : content.subarray(start);
    if (fault !== 'noLength') response.setHeader('content-length', body.length);
    response.writeHead(isPart ? 206 : 200, { 'content-type': 'application/octet-stream' });

    if (fault !== 'cut' && fault !== 'stalled') response.end(body);
    else response.write(body.subarray(0, body.length / 2), () => fault === 'cut' && response.destroy());
  };
}
