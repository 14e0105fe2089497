import type { PageFile, PageGlobals, PageInput } from './dom.ts';
import type { createWire } from './wire.ts';

/** What a page interface script gets as `hostPage`; its description for page code is app/page/host-page.d.ts. */
export interface PageInterface {
  invoke(channel: string, ...args: unknown[]): Promise<unknown>;
  send(channel: string, payload?: unknown): void;
  on(channel: string, listener: (payload: unknown) => void): () => void;
  pathForFile(file: PageFile): string;
  argument(name: string): string;
}

/** What the host calls in the page. */
export interface PageReceiver {
  answer(id: number, ok: boolean, text: string): void;
  push(channel: string, text: string): void;
  /** A file whose path the page asked for. */
  heldFile(id: number, index: number): PageFile;
  /** An input element that the browser can put a file of this computer into. */
  fileInput(id: number): PageInput;
}

export interface Bridge {
  readonly hostPage: PageInterface;
  readonly receiver: PageReceiver;
  /** Asks the host for the paths of files that the browser handed to the page. */
  learnPaths(files: readonly PageFile[]): Promise<unknown>;
  /** A file of this computer, read by the browser itself when it is used; null when there is none. */
  openLocalFile(address: string): Promise<PageFile | null>;
}

/**
 * The page's end of the channels. Runs in the page before any of its scripts, and may use nothing from outside
 * itself. What it needs of the page is taken now: later the page may have replaced it.
 */
export function createBridge(
  page: PageGlobals,
  toHost: (message: string) => void,
  given: Readonly<Record<string, string>>,
  makeWire: typeof createWire,
): Bridge {
  const { encode, decode } = {
    encode: (bytes: Uint8Array) => (bytes as Uint8Array & { toBase64(): string }).toBase64(),
    decode: (text: string) => page.Uint8Array.fromBase64(text),
  };
  const wire = makeWire({ encode, decode });
  const waiting = new Map<number, { resolve(value: unknown): void; reject(reason: Error): void }>();
  const listeners = new Map<string, Set<(payload: unknown) => void>>();
  const held = new Map<number, readonly PageFile[]>();
  const inputs = new Map<number, PageInput>();
  const paths = new WeakMap<PageFile, string>();
  let lastId = 0;

  function ask(kind: string, subject: string, content: string): { id: number; answer: Promise<unknown> } {
    const id = ++lastId;
    const answer = new Promise((resolve, reject) => waiting.set(id, { resolve, reject }));
    toHost(`${kind}\n${id}\n${subject}\n${content}`);
    return { id, answer };
  }

  return {
    hostPage: {
      invoke: async (channel, ...args) => ask('invoke', `${channel}`, wire.pack(args)).answer,
      send: (channel, payload) => toHost(`send\n0\n${channel}\n${wire.pack(payload)}`),
      on: (channel, listener) => {
        let ofChannel = listeners.get(channel);
        if (!ofChannel) listeners.set(channel, (ofChannel = new Set()));
        // Listening twice with the same function means being called twice.
        const own = (payload: unknown) => listener(payload);
        ofChannel.add(own);
        return () => void ofChannel.delete(own);
      },
      pathForFile: (file) => paths.get(file) ?? '',
      argument: (name) => (Object.hasOwn(given, name) ? `${given[name]}` : ''),
    },
    receiver: {
      answer: (id, ok, text) => {
        const request = waiting.get(id);
        waiting.delete(id);
        if (ok) request?.resolve(wire.unpack(text));
        else request?.reject(new Error(text));
      },
      push: (channel, text) => {
        for (const listener of [...(listeners.get(channel) ?? [])]) {
          // A listener that fails must not keep the others from hearing; the page reports it as its own error.
          Promise.resolve(wire.unpack(text)).then(listener);
        }
      },
      heldFile: (id, index) => held.get(id)![index]!,
      fileInput: (id) => inputs.get(id)!,
    },
    learnPaths: async (files) => {
      const { id, answer } = ask('paths', `${files.length}`, '');
      held.set(id, files);
      const found = (await answer.finally(() => held.delete(id))) as string[];
      files.forEach((file, index) => {
        paths.set(file, found[index] ?? '');
      });
    },
    openLocalFile: async (address) => {
      const { id, answer } = ask('file', '', address);
      const input = (page.document as unknown as { createElement(name: string): PageInput }).createElement('input');
      (input as { type: string }).type = 'file';
      inputs.set(id, input);
      const found = await answer.finally(() => inputs.delete(id));
      return found ? (input.files?.[0] ?? null) : null;
    },
  };
}
