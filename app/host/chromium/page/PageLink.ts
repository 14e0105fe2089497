import { randomBytes } from 'node:crypto';
import type { Protocol } from 'devtools-protocol';
import type { PageReceiver } from '../inpage/bridge.ts';
import { pageScriptSource } from '../inpage/script.ts';
import { createWire } from '../inpage/wire.ts';
import type { Target } from '../protocol/Connection.ts';

const wire = createWire({
  encode: (bytes) => Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString('base64'),
  decode: (text) => new Uint8Array(Buffer.from(text, 'base64')),
});

/** Where a message came from, as the browser knows it. */
export interface Source {
  readonly origin: string;
  readonly isMainFrame: boolean;
}

export interface LinkEvents {
  request(source: Source, channel: string, args: unknown[]): Promise<unknown>;
  message(source: Source, channel: string, payload: unknown): void;
}

/** The host's end of the channels to one page. The page's end is in `inpage/bridge.ts`. */
export class PageLink {
  readonly #binding = `host${randomBytes(16).toString('hex')}`;
  readonly #contexts = new Map<number, Source>();
  /** The page's receiver and the document it belongs to. */
  #receiver: { context: number; handle: Promise<string> } | undefined;

  constructor(
    private readonly target: Target,
    private readonly events: LinkEvents,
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
    const script = pageScriptSource({ source, arguments: given, binding: this.#binding });
    return [
      this.target.send('Runtime.addBinding', { name: this.#binding }),
      this.target.send('Page.addScriptToEvaluateOnNewDocument', { source: script }),
    ];
  }

  push(channel: string, payload: unknown): void {
    this.#callReceiver('push', channel, wire.pack(payload));
  }

  #forget(context: number): void {
    this.#contexts.delete(context);
    if (this.#receiver?.context === context) this.#receiver = undefined;
  }

  /** The first thing that the script of a new document writes to the console is its receiver. */
  #takeReceiver({ type, args, executionContextId }: Protocol.Runtime.ConsoleAPICalledEvent): void {
    const objectId = args[0]?.objectId;
    if (this.#receiver || type !== 'debug' || !objectId || !this.#contexts.get(executionContextId)?.isMainFrame) return;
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
    const [kind, id, channel, content] = splitMessage(payload);
    if (kind === 'send') return this.events.message(source, channel, wire.unpack(content));
    const receiver = this.#receiver;
    try {
      const answer = await this.events.request(source, channel, wire.unpack(content) as unknown[]);
      this.#call(receiver, 'answer', id, true, wire.pack(answer));
    } catch (error) {
      this.#call(receiver, 'answer', id, false, error instanceof Error ? error.message : String(error));
    }
  }

  #callReceiver(method: keyof PageReceiver, ...args: unknown[]): void {
    this.#call(this.#receiver, method, ...args);
  }

  #call(receiver: { handle: Promise<string> } | undefined, method: keyof PageReceiver, ...args: unknown[]): void {
    receiver?.handle
      .then((objectId) =>
        this.target.send('Runtime.callFunctionOn', {
          objectId,
          functionDeclaration: `function (...args) { this.${method}(...args); }`,
          arguments: args.map((value) => ({ value })),
        }),
      )
      // The document that asked is gone, and nobody waits for the answer any more.
      .catch(() => undefined);
  }
}

function splitMessage(message: string): [kind: string, id: number, channel: string, content: string] {
  const afterKind = message.indexOf('\n');
  const afterId = message.indexOf('\n', afterKind + 1);
  const afterChannel = message.indexOf('\n', afterId + 1);
  return [
    message.slice(0, afterKind),
    Number(message.slice(afterKind + 1, afterId)),
    message.slice(afterId + 1, afterChannel),
    message.slice(afterChannel + 1),
  ];
}
