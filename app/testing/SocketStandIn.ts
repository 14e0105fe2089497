import { createServer, type RequestListener } from 'node:http';
import type { AddressInfo, Socket as Line } from 'node:net';
import { Server, type Socket } from 'socket.io';

export interface Message {
  readonly type?: string;
  readonly [field: string]: unknown;
}

/**
 * A peer of the application, played on this machine. Its lines can be ended, cut, silenced and refused, which is how
 * networks and servers fail.
 */
export abstract class SocketStandIn {
  /** Every message it got, in order. */
  readonly received: Message[] = [];
  /** Turns every client away with these words; an application that is turned away is not told to come again. */
  refusal = '';

  readonly #http = createServer((request, response) => this.answerRequest(request, response));
  readonly #io: Server;
  readonly #lines = new Set<Line>();
  #isUnplugged = false;

  /** Each side takes a line on which it has heard nothing for that long for a broken one. A busy machine is slow to speak. */
  protected constructor(role: string, longestSilenceMs = 60_000) {
    this.#io = new Server(this.#http, {
      pingInterval: 500,
      pingTimeout: longestSilenceMs,
      allowRequest: ({ url = '' }, decide) =>
        decide(null, new URL(url, 'http://here').searchParams.get('role') === role),
    });
    this.#io.use((_, next) => next(this.refusal ? new Error(this.refusal) : undefined));
    this.#io.on('connection', (client) => this.meet(client));
    this.#http.on('connection', (line) => {
      this.#lines.add(line.on('close', () => this.#lines.delete(line)));
      if (this.#isUnplugged) line.destroy();
    });
  }

  protected abstract meet(client: Socket): void;
  protected answerRequest: RequestListener = (_, response) => void response.writeHead(404).end();

  /** Listens on a free port unless one is named. */
  async open(port = 0): Promise<this> {
    await new Promise<void>((resolve, reject) => {
      this.#http.once('error', reject).listen(port, '127.0.0.1', resolve);
    });
    return this;
  }

  async close(): Promise<void> {
    this.unplug();
    await this.#io.close();
  }

  get origin(): string {
    return `http://127.0.0.1:${(this.#http.address() as AddressInfo).port}`;
  }

  get clientCount(): number {
    return this.#io.of('/').sockets.size;
  }

  /** To every client that is connected. */
  protected emit(event: string, message: unknown): void {
    this.#io.emit(event, message);
  }

  /** Ends every connection in good order. */
  disconnect(): void {
    this.#io.disconnectSockets(true);
  }

  /** Every line breaks, and no new one comes about before `plugIn`. */
  unplug(): void {
    this.#isUnplugged = true;
    for (const line of this.#lines) line.destroy();
  }

  plugIn(): void {
    this.#isUnplugged = false;
  }

  /** The lines stay open, but nothing passes any more: what is sent into them is lost. New ones are sound. */
  silence(): void {
    for (const line of this.#lines) {
      line.pause();
      line.cork();
    }
  }
}
