import type { Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { icon } from './icon.ts';
import { shellDocument, shellManifest, shellScript } from './shellPage.ts';

/** Imported as usual, it would first load all that Node.js has for the network, and the browser would wait for that. */
const { createServer } = process.getBuiltinModule('node:http');

/** The name under which the browser, and it alone, finds this server. */
export const SHELL_HOST = 'moxtrel.localhost';

const FILES: Readonly<Record<string, { type: string; content: string | Buffer }>> = {
  '/': { type: 'text/html; charset=utf-8', content: shellDocument },
  '/shell.js': { type: 'text/javascript; charset=utf-8', content: shellScript },
  '/icon.png': { type: 'image/png', content: icon },
  '/.well-known/manifest.webmanifest': { type: 'application/manifest+json', content: shellManifest },
};

/**
 * Gives the browser the few constant files of the shell page. Whoever else on this machine asks gets the same
 * constants and nothing more: there is nothing here to call.
 */
export class ShellServer {
  /**
   * The shell page is given only while a window opens. Every other request is a reload, which would throw away all
   * pages of the window: with nothing to show the browser leaves the window as it is.
   */
  openingWindows = 0;

  readonly #server: Server = createServer((request, response) => {
    const file = request.method === 'GET' ? FILES[request.url ?? ''] : undefined;
    if (request.url === '/' && this.openingWindows === 0) return void response.writeHead(204).end();
    if (!file) return void response.writeHead(404).end();
    response.writeHead(200, { 'content-type': file.type, 'cache-control': 'no-store' }).end(file.content);
  });

  async listen(): Promise<number> {
    if (!this.#server.listening) {
      await new Promise<void>((resolve, reject) => {
        this.#server.once('error', reject);
        this.#server.listen(0, '127.0.0.1', resolve);
      });
    }
    return (this.#server.address() as AddressInfo).port;
  }

  close(): void {
    this.#server.close();
    this.#server.closeAllConnections();
  }
}
