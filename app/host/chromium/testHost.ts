import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { ChromiumHost } from './ChromiumHost.ts';
import type { ChromiumHostOptions } from './index.ts';

/** A small application in a temporary folder, and hosts that run it one after another. */
export class TestHost {
  readonly dir = mkdtempSync(join(tmpdir(), 'moxtrel-host-'));
  readonly appDir = join(this.dir, 'app');
  readonly userDataDir = join(this.dir, 'data');
  readonly said: string[] = [];
  #host: ChromiumHost | undefined;

  constructor(files: Readonly<Record<string, string>>) {
    for (const [name, content] of Object.entries(files)) this.write(`app/${name}`, content);
  }

  write(name: string, content: string | Uint8Array): string {
    const path = join(this.dir, name);
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(path, content);
    return path;
  }

  async start(options: Partial<ChromiumHostOptions> = {}): Promise<ChromiumHost> {
    this.#host = new ChromiumHost({
      userDataDir: this.userDataDir,
      appDir: this.appDir,
      pageScriptsDir: join(this.appDir, 'page'),
      headless: true,
      log: (message) => void this.said.push(message),
      // The test server lies on this machine, where pages of the network may not go without asking.
      browserArguments: ['--disable-features=LocalNetworkAccessChecks'],
      ...options,
    });
    await this.#host.start();
    return this.#host;
  }

  async remove(): Promise<void> {
    await this.#host?.close();
    rmSync(this.dir, { recursive: true, force: true });
  }
}

/** A web site on this machine. */
export async function openSite(
  answer: (request: IncomingMessage, response: ServerResponse) => void,
): Promise<{ origin: string; close(): void }> {
  const server = createServer(answer);
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  return {
    origin: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    close: () => {
      server.close();
      server.closeAllConnections();
    },
  };
}
