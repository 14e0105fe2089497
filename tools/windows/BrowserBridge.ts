import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { type AddressInfo, createServer, type Socket } from 'node:net';
import { join } from 'node:path';
import { type Readable, Transform, type Writable } from 'node:stream';
import { findBrowser } from '../../app/host/chromium/browser/findBrowser.ts';
import { fontEnvironment } from '../../app/host/chromium/browser/fonts.ts';
import { environmentWithoutMenuEntries } from '../../app/host/chromium/browser/menuEntries.ts';
import { decode, ENVELOPE_HEADER_BYTES, encode, messageBytes } from '../../app/host/chromium/protocol/cbor.ts';
import { linuxPath, windowsBuild, windowsPath } from './wine.ts';

/**
 * Runs this computer's browser for an application under Wine. Its stand-in there (standIns.cjs) connects and sends its
 * arguments; then both sides speak the debugging protocol, each with the paths of its own system.
 */
export class BrowserBridge {
  readonly #server = createServer((socket) => void this.#serve(socket));
  readonly #browsers = new Set<ChildProcess>();

  /** @param debuggingPort opens the browser to tests */
  constructor(private readonly debuggingPort: number) {}

  async listen(): Promise<number> {
    this.#server.listen(0, '127.0.0.1');
    await once(this.#server, 'listening');
    return (this.#server.address() as AddressInfo).port;
  }

  close(): void {
    this.#server.close();
    for (const browser of this.#browsers) browser.kill('SIGKILL');
  }

  async #serve(socket: Socket): Promise<void> {
    socket.on('error', () => socket.destroy()); // The application was killed.
    const args = (await firstLine(socket)).map((arg) => arg.replace(/[A-Z]:\\.*/, linuxPath));
    const profileDir = args.find((arg) => arg.startsWith('--user-data-dir='))!.replace(/.*?=/, '');
    const asRoot = process.getuid?.() === 0 ? ['--no-sandbox'] : [];
    const environment = await environmentWithoutMenuEntries(profileDir);
    const fonts = await fontEnvironment(profileDir, join(windowsBuild, 'resources/assets/fonts'));
    const browser = spawn(
      findBrowser(),
      ['--headless=new', ...args, ...asRoot, `--remote-debugging-port=${this.debuggingPort}`],
      {
        stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
        // A home of its own: it would put things onto this computer's desktop.
        env: { ...environment, ...fonts, HOME: profileDir },
      },
    );
    this.#browsers.add(browser);
    browser.once('exit', () => {
      this.#browsers.delete(browser);
      socket.destroy();
    });
    const [toBrowser, fromBrowser] = [browser.stdio[3] as Writable, browser.stdio[4] as Readable];
    toBrowser.on('error', () => undefined); // It has just ended.
    socket.pipe(changed(toLinux)).pipe(toBrowser);
    fromBrowser.pipe(changed(toWindows)).pipe(socket);
    socket.on('close', () => toBrowser.destroy());
  }
}

interface Message {
  readonly params?: { files?: string[]; downloadPath?: string };
  readonly result?: { path?: string };
}

function toLinux({ params }: Message): void {
  if (params?.files) params.files = params.files.map(linuxPath);
  if (params?.downloadPath) params.downloadPath = linuxPath(params.downloadPath);
}

function toWindows({ result }: Message): void {
  if (result?.path) result.path = windowsPath(result.path);
}

/** The arguments that the stand-in sends ahead of everything else. */
async function firstLine(socket: Socket): Promise<string[]> {
  let received = Buffer.alloc(0);
  while (!received.includes('\n')) {
    await once(socket, 'readable');
    received = Buffer.concat([received, socket.read() ?? Buffer.alloc(0)]);
  }
  const end = received.indexOf('\n');
  socket.unshift(received.subarray(end + 1));
  return JSON.parse(received.subarray(0, end).toString());
}

/** Passes messages on, each whole. */
function changed(change: (message: Message) => void): Transform {
  let received: Buffer[] = [];
  let bytes = 0;
  return new Transform({
    transform(chunk: Buffer, _encoding, done) {
      received.push(chunk);
      bytes += chunk.length;
      while (bytes >= ENVELOPE_HEADER_BYTES) {
        if (received[0]!.length < ENVELOPE_HEADER_BYTES) received = [Buffer.concat(received)];
        const length = messageBytes(received[0]!);
        if (bytes < length) break;
        const all = Buffer.concat(received);
        const message = decode(all.subarray(0, length)) as Message;
        change(message);
        for (const piece of encode(message)) this.push(piece);
        received = [all.subarray(length)];
        bytes -= length;
      }
      done();
    },
  });
}
