import { randomBytes } from 'node:crypto';
import type { Protocol } from 'devtools-protocol';
import { APP_ORIGIN, localFilePath } from '../../../shared/address.ts';
import { messageOf } from '../../../shared/errors.ts';
import { TaskPool } from '../../../shared/TaskPool.ts';
import type { Delivery, PageReceiver } from '../inpage/bridge.ts';
import { pageScriptSource } from '../inpage/script.ts';
import { createWire, type Packed } from '../inpage/wire.ts';
import { CommandFailed, type Target, TargetGone } from '../protocol/Connection.ts';
import type { Parcels } from './Parcels.ts';

/** Larger values reach the page as a file: through the pipe they would keep it busy for several times as long. */
const LARGEST_IN_TEXT = 64 * 1024;

const FILES_ASKED_AT_ONCE = 20;

const wire = createWire(
  {
    encode: (bytes) => Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString('base64'),
    decode: (text) => new Uint8Array(Buffer.from(text, 'base64')),
  },
  LARGEST_IN_TEXT,
);

/** Where a message came from, as the browser knows it. */
export interface Source {
  readonly origin: string;
  readonly isMainFrame: boolean;
}

export interface LinkOptions {
  request(source: Source, channel: string, args: unknown[]): Promise<unknown>;
  message(source: Source, channel: string, payload: unknown): void;
  log(message: string): void;
  readonly parcels: Parcels;
}

/** The document that runs now, and the way to its receiver. */
interface Receiver {
  readonly context: number;
  readonly handle: Promise<string>;
  /** The last of the long texts that are on their way to it, and of what follows them. */
  lastInOrder?: Promise<void> | undefined;
}

/** The host's end of the channels to one page. The page's end is in `inpage/bridge.ts`. */
export class PageLink {
  readonly #binding = `host${randomBytes(16).toString('hex')}`;
  readonly #contexts = new Map<number, Source>();
  #receiver: Receiver | undefined;
  #lastDelivery = 0;
  #isInstalled = false;

  constructor(
    private readonly target: Target,
    private readonly options: LinkOptions,
  ) {
    target.on('Runtime.executionContextCreated', ({ context }) => {
      const { frameId } = context.auxData as { frameId?: string };
      this.#contexts.set(context.id, { origin: context.origin, isMainFrame: frameId === this.target.id });
    });
    target.on('Runtime.executionContextDestroyed', ({ executionContextId }) => this.#forget(executionContextId));
    target.on('Runtime.executionContextsCleared', () => {
      this.#contexts.clear();
      this.#receiver = undefined;
    });
    target.on('Runtime.consoleAPICalled', (event) => this.#takeReceiver(event));
    target.on('Runtime.bindingCalled', (event) => this.#hear(event));
  }

  /** The commands that bring the page interface script into every document from now on. */
  install(source: string, given: Readonly<Record<string, string>>): Promise<unknown>[] {
    this.#isInstalled = true;
    const script = pageScriptSource({ source, arguments: given, binding: this.#binding });
    return [
      this.target.send('Runtime.addBinding', { name: this.#binding }),
      this.target.send('Page.addScriptToEvaluateOnNewDocument', { source: script }),
    ];
  }

  push(channel: string, payload: unknown): void {
    void this.#send(this.#receiver, 'push', channel, wire.pack(payload));
  }

  #forget(context: number): void {
    this.#contexts.delete(context);
    if (this.#receiver?.context === context) this.#receiver = undefined;
  }

  /** The first thing that the script of a new document writes to the console is its receiver. */
  #takeReceiver({ type, args, executionContextId }: Protocol.Runtime.ConsoleAPICalledEvent): void {
    const objectId = args[0]?.objectId;
    if (
      !this.#isInstalled ||
      this.#receiver ||
      type !== 'debug' ||
      !objectId ||
      !this.#contexts.get(executionContextId)?.isMainFrame
    )
      return;
    const handle = this.target
      .send('Runtime.callFunctionOn', {
        objectId,
        functionDeclaration: 'function () { return this; }',
        // Handles of the console's own group end when the page clears the console.
        objectGroup: 'host',
      })
      .then(({ result }) => result.objectId!);
    handle.catch(() => undefined); // The document has gone again; whoever uses the handle learns it.
    this.#receiver = { context: executionContextId, handle };
  }

  async #hear({ name, payload, executionContextId }: Protocol.Runtime.BindingCalledEvent): Promise<void> {
    const source = this.#contexts.get(executionContextId);
    if (name !== this.#binding || !source) return;
    const receiver = this.#receiver;
    const { kind, request, subject, content } = readMessage(payload);
    if (kind === 'send') return this.options.message(source, subject, wire.unpack(content));
    try {
      const answer = await this.#answer(receiver, source, { kind, request, subject, content });
      await this.#send(receiver, 'answer', request, wire.pack(answer));
    } catch (error) {
      const text = messageOf(error);
      await this.#send(receiver, 'failure', request, { text, parts: [] });
    }
  }

  #answer(receiver: Receiver | undefined, source: Source, message: PageMessage): Promise<unknown> {
    const { kind, request, subject, content } = message;
    if (kind === 'invoke') return this.options.request(source, subject, wire.unpack(content) as unknown[]);
    if (source.origin !== APP_ORIGIN) throw new Error('Only the application’s own pages may know of local files');
    if (kind === 'paths') return this.#pathsOf(receiver, request, Number(subject));
    return this.#openFile(receiver, content);
  }

  /** Of a thousand files, too: all their questions at once would keep everything else waiting. */
  async #pathsOf(receiver: Receiver | undefined, request: number, count: number): Promise<string[]> {
    const questions = new TaskPool(FILES_ASKED_AT_ONCE);
    const pathOf = async (index: number) => {
      const objectId = await this.#call(receiver, 'heldFile', request, index);
      return (await this.target.send('DOM.getFileInfo', { objectId })).path;
    };
    return Promise.all(Array.from({ length: count }, (_, index) => questions.run(() => pathOf(index))));
  }

  async #openFile(receiver: Receiver | undefined, address: string): Promise<number | null> {
    const path = localFilePath(address);
    if (path === null || !(await this.options.parcels.isFile(path))) return null;
    return this.#handOver(receiver, path);
  }

  /** Puts a file of this computer into a field of the page, where the page finds it under the answered number. */
  async #handOver(receiver: Receiver | undefined, path: string): Promise<number> {
    const delivery = ++this.#lastDelivery;
    const objectId = await this.#call(receiver, 'fileField', delivery);
    await this.target.send('DOM.setFileInputFiles', { files: [path], objectId });
    return delivery;
  }

  /** A long text takes its time. What is said after it must not be heard before it. */
  async #send(receiver: Receiver | undefined, kind: Delivery, subject: number | string, value: Packed): Promise<void> {
    const deliver = () => this.#deliver(receiver, kind, subject, value);
    if (!receiver || (!receiver.lastInOrder && value.text.length <= LARGEST_IN_TEXT)) return deliver();
    const delivery = (receiver.lastInOrder ?? Promise.resolve()).then(deliver);
    receiver.lastInOrder = delivery;
    await delivery;
    if (receiver.lastInOrder === delivery) receiver.lastInOrder = undefined;
  }

  async #deliver(
    receiver: Receiver | undefined,
    kind: Delivery,
    subject: number | string,
    { text, parts }: Packed,
  ): Promise<void> {
    try {
      if (parts.length === 0 && text.length <= LARGEST_IN_TEXT) {
        await this.#call(receiver, 'receive', kind, subject, text, [], 0);
        return;
      }
      const isLong = text.length > LARGEST_IN_TEXT;
      const content = isLong ? [...parts, Buffer.from(text)] : parts;
      const sizes = content.map(({ length }) => length);
      await this.options.parcels.lend(content, async (path) => {
        const delivery = await this.#handOver(receiver, path);
        await this.#call(receiver, 'receive', kind, subject, isLong ? '' : text, sizes, delivery);
      });
    } catch (error) {
      // The document that asked or listened has gone, and nobody waits for this any more.
      if (error instanceof TargetGone || error instanceof CommandFailed) return;
      this.options.log(`A page could not be told of ${subject}: ${error}`);
    }
  }

  /** Calls the page's receiver, and answers the handle of an object that it returned. */
  async #call(receiver: Receiver | undefined, method: keyof PageReceiver, ...args: unknown[]): Promise<string> {
    if (!receiver) throw new TargetGone('The page has no receiver');
    const { result, exceptionDetails } = await this.target.send('Runtime.callFunctionOn', {
      objectId: await receiver.handle,
      functionDeclaration: `function (...args) { return this.${method}(...args); }`,
      arguments: args.map((value) => ({ value })),
      awaitPromise: true,
    });
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
    return result.objectId ?? '';
  }
}

interface PageMessage {
  readonly kind: string;
  readonly request: number;
  readonly subject: string;
  readonly content: string;
}

function readMessage(message: string): PageMessage {
  const kindEnd = message.indexOf('\n');
  const requestEnd = message.indexOf('\n', kindEnd + 1);
  const subjectEnd = message.indexOf('\n', requestEnd + 1);
  return {
    kind: message.slice(0, kindEnd),
    request: Number(message.slice(kindEnd + 1, requestEnd)),
    subject: message.slice(requestEnd + 1, subjectEnd),
    content: message.slice(subjectEnd + 1),
  };
}
