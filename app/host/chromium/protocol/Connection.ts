/*
 * Carries commands and events between this process and a browser over two streams, sorted by
 * target. `Target.send` goes through `Connection.send`, which numbers the command and keeps it
 * waiting until an answer with that number arrives. Incoming bytes are gathered into whole
 * messages, which either settle a waiting command or are emitted on the target of their session.
 * When a stream ends, `close` ends the targets, and each `end` fails that target's open commands
 * through `forget` before its `gone` listeners run.
 */
import type { Readable, Writable } from 'node:stream';
import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping.js';
import { PageGone, type Unsubscribe } from '../../index.ts';
import { decode, ENVELOPE_HEADER_BYTES, encode, messageBytes } from './cbor.ts';

type Commands = ProtocolMapping.Commands;
type Events = ProtocolMapping.Events;

/** The browser stops reading for good when a message exceeds 100 MB. */
const LARGEST_MESSAGE = 90 * 1024 * 1024;

/**
 * An answer has an `id` with `result` or `error`; an event has `method` and `params` but no `id`.
 */
interface Message {
  readonly id?: number;
  readonly method?: string;
  readonly params?: unknown;
  readonly result?: unknown;
  readonly error?: { message: string; data?: string };
  readonly sessionId?: string;
}

/** The browser's answer that a command failed. */
export class CommandFailed extends Error {
  override name = 'CommandFailed';
}

/** The same for everything that the browser lets us steer, itself included. */
export class TargetGone extends PageGone {}

/** The debugging protocol over the pipe to a browser of our own. Nobody else can reach it. */
export class Connection {
  readonly browser: Target;
  /**
   * By session id; the browser itself is kept under the empty one.
   */
  readonly #targets = new Map<string, Target>();
  readonly #waiting = new Map<
    number,
    { command: string; target: Target; resolve(value: unknown): void; reject(error: Error): void }
  >();
  /**
   * Chunks not yet taken as messages; `#receivedBytes` must stay the sum of their lengths.
   */
  #received: Buffer[] = [];
  #receivedBytes = 0;
  #lastId = 0;
  #closed = false;

  constructor(
    private readonly toBrowser: Writable,
    fromBrowser: Readable,
  ) {
    this.browser = this.attached('', '');
    this.browser.on('Target.detachedFromTarget', ({ sessionId }) => this.#targets.get(sessionId)?.end());
    fromBrowser.on('data', (bytes: Buffer) => this.#receive(bytes));
    // Both ends report the browser's end: what was asked of it fails then, in `close`.
    for (const stream of [toBrowser, fromBrowser]) {
      // Several of these events may come for one end, and `close` acts on the first alone. Without
      // an `error` listener Node would throw the error.
      stream.on('error', () => this.close());
      stream.on('close', () => this.close());
    }
  }

  async attach(targetId: string): Promise<Target> {
    // With `flatten` the session's messages share this pipe and are told apart by their
    // `sessionId`.
    const { sessionId } = await this.browser.send('Target.attachToTarget', { targetId, flatten: true });
    return this.attached(sessionId, targetId);
  }

  /** The browser has attached us to one more target. */
  attached(sessionId: string, id: string): Target {
    const target = new Target(this, sessionId, id);
    this.#targets.set(sessionId, target);
    return target;
  }

  send(target: Target, command: string, params: object): Promise<unknown> {
    // `#closed` also covers a target that was attached after `close` and so was never ended.
    if (this.#closed || target.gone) return Promise.reject(new TargetGone(`${command}: the browser has gone`));
    const id = ++this.#lastId;
    // `encode` leaves out undefined keys, so the browser's own commands carry no `sessionId`.
    const pieces = encode({ id, method: command, params, sessionId: target.sessionId || undefined });
    const bytes = pieces.reduce((sum, piece) => sum + piece.length, 0);
    // Refused before it is entered in `#waiting`, so nothing is left to clean up but an unused
    // number.
    if (bytes > LARGEST_MESSAGE) return Promise.reject(new Error(`${command}: ${bytes} bytes are too many to send`));
    return new Promise((resolve, reject) => {
      this.#waiting.set(id, { command, target, resolve, reject });
      // A message consists of many tiny pieces; corking holds them back so that they can go out
      // together.
      this.toBrowser.cork();
      for (const piece of pieces) this.toBrowser.write(piece);
      this.toBrowser.uncork();
    });
  }

  /** Fails everything still asked of a target that the browser has ended. */
  forget(target: Target): void {
    this.#targets.delete(target.sessionId);
    for (const [id, request] of this.#waiting) {
      if (request.target !== target) continue;
      this.#waiting.delete(id);
      request.reject(new TargetGone(`${request.command}: the page has gone`));
    }
  }

  close(): void {
    if (this.#closed) return;
    // Set before the targets end, because their `gone` listeners may send or close again.
    this.#closed = true;
    // A copy, since `end` removes the target from the map through `forget`.
    for (const target of [...this.#targets.values()]) target.end();
  }

  /**
   * A chunk may hold part of a message or several. Say 27 bytes are due and chunks of 5 and 30
   * come: 5 are too few for the 7-byte header, then 35 are joined, 27 dispatched, and the loop
   * looks at the remaining 8.
   */
  #receive(bytes: Buffer): void {
    this.#received.push(bytes);
    this.#receivedBytes += bytes.length;
    while (this.#receivedBytes >= ENVELOPE_HEADER_BYTES) {
      if (this.#received[0]!.length < ENVELOPE_HEADER_BYTES) this.#received = [Buffer.concat(this.#received)];
      const length = messageBytes(this.#received[0]!);
      // The chunks stay apart until the message is complete, so a large one is not copied anew
      // with each chunk.
      if (this.#receivedBytes < length) return;
      const all = this.#received.length === 1 ? this.#received[0]! : Buffer.concat(this.#received);
      // The rest is stored before `#dispatch`, which runs listeners synchronously. It may be empty
      // and is then joined with the next chunk.
      this.#received = [all.subarray(length)];
      this.#receivedBytes -= length;
      this.#dispatch(decode(all.subarray(0, length)) as Message);
    }
  }

  #dispatch(message: Message): void {
    if (message.id === undefined) {
      this.#targets.get(message.sessionId ?? '')?.emit(message.method!, message.params);
      return;
    }
    const request = this.#waiting.get(message.id);
    // The command was already failed by `forget` when its target ended.
    if (!request) return;
    this.#waiting.delete(message.id);
    if (message.error) {
      const detail = message.error.data ? ` (${message.error.data})` : '';
      request.reject(new CommandFailed(`${request.command}: ${message.error.message}${detail}`));
    } else {
      request.resolve(message.result);
    }
  }
}

/** One thing the browser lets us steer: itself, a window, a page or a worker. */
export class Target {
  readonly #listeners = new Map<string, Set<(params: never) => void>>();
  #gone = false;

  constructor(
    private readonly connection: Connection,
    readonly sessionId: string,
    /** The browser's name for it; for a page also that of its main frame. */
    readonly id: string,
  ) {}

  get gone(): boolean {
    return this.#gone;
  }

  send<C extends keyof Commands>(
    command: C,
    ...[params]: Commands[C]['paramsType']
  ): Promise<Commands[C]['returnType']> {
    return this.connection.send(this, command, params ?? {}) as Promise<Commands[C]['returnType']>;
  }

  on<E extends keyof Events>(event: E, listener: (params: Events[E][0]) => void): Unsubscribe {
    return this.#listen(event, listener);
  }

  onGone(listener: () => void): Unsubscribe {
    return this.#listen('gone', listener);
  }

  emit(event: string, params: unknown): void {
    // Over a copy, so listeners that come or go meanwhile don't alter this round.
    for (const listener of [...(this.#listeners.get(event) ?? [])]) listener(params as never);
  }

  end(): void {
    if (this.#gone) return;
    // First of all, so that whatever runs from here on finds `send` refusing. Handlers of the
    // promises rejected in `forget` run as microtasks, thus after the `gone` listeners.
    this.#gone = true;
    this.connection.forget(this);
    this.emit('gone', undefined);
  }

  /**
   * A set holds a function once: added twice for an event, it is called once, and either
   * unsubscribe ends it.
   */
  #listen(event: string, listener: (params: never) => void): Unsubscribe {
    let ofEvent = this.#listeners.get(event);
    if (!ofEvent) this.#listeners.set(event, (ofEvent = new Set()));
    ofEvent.add(listener);
    return () => void ofEvent.delete(listener);
  }
}
