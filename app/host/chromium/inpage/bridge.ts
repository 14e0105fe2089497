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
  /**
   * An answer, a failure or a push. With a delivery number its large values come in the file of that number, in
   * the given sizes; the text too when it is not given here.
   */
  receive(kind: Delivery, subject: number | string, text: string, sizes: number[], delivery: number): unknown;
  /** An empty file field, into which the browser puts a file of this computer. */
  fileField(delivery: number): PageInput;
  /** A file whose path the page asked for. */
  heldFile(request: number, index: number): PageFile;
}

export type Delivery = 'answer' | 'failure' | 'push';

export interface Bridge {
  readonly hostPage: PageInterface;
  readonly receiver: PageReceiver;
  /** Asks the host for the paths of files that the browser handed to the page. */
  learnPaths(files: readonly PageFile[]): Promise<void>;
  /** A file of this computer, which the browser reads when it is used; null when there is none. */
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
  const { document, TextDecoder, Uint8Array: Bytes } = page;
  const base64 = {
    encode: (bytes: Uint8Array) => (bytes as Uint8Array & { toBase64(): string }).toBase64(),
    decode: (text: string) => Bytes.fromBase64(text),
  };
  const wire = makeWire(base64, Number.POSITIVE_INFINITY);
  const waiting = new Map<number, { resolve(value: unknown): void; reject(reason: Error): void }>();
  const listeners = new Map<string, Set<(payload: unknown) => void>>();
  const heldFiles = new Map<number, readonly PageFile[]>();
  const fileFields = new Map<number, PageInput>();
  const paths = new WeakMap<PageFile, string>();
  let lastRequest = 0;

  function ask(kind: string, subject: string, content: string, files?: readonly PageFile[]): Promise<unknown> {
    const request = ++lastRequest;
    if (files) heldFiles.set(request, files);
    return new Promise((resolve, reject) => {
      waiting.set(request, { resolve, reject });
      toHost(`${kind}\n${request}\n${subject}\n${content}`);
    });
  }

  function takeFile(delivery: number): PageFile | undefined {
    const field = fileFields.get(delivery);
    fileFields.delete(delivery);
    return field?.files?.[0];
  }

  async function receiveWithFile(
    kind: Delivery,
    subject: number | string,
    text: string,
    sizes: number[],
    delivery: number,
  ): Promise<void> {
    const content = new Bytes(await takeFile(delivery)!.arrayBuffer());
    let end = 0;
    const parts = sizes.map((size) => content.subarray(end, (end += size)));
    accept(kind, subject, text || new TextDecoder().decode(parts.pop()!), parts);
  }

  function accept(kind: Delivery, subject: number | string, text: string, parts: Uint8Array[]): void {
    if (kind === 'push') {
      for (const listener of [...(listeners.get(subject as string) ?? [])]) {
        // Called by itself, so that one that fails keeps no other from hearing; the page reports it as its own error.
        Promise.resolve(wire.unpack(text, parts)).then(listener);
      }
      return;
    }
    const request = waiting.get(subject as number);
    waiting.delete(subject as number);
    heldFiles.delete(subject as number);
    if (kind === 'answer') request?.resolve(wire.unpack(text, parts));
    else request?.reject(new Error(text));
  }

  return {
    hostPage: {
      invoke: async (channel, ...args) => ask('invoke', `${channel}`, wire.pack(args).text),
      send: (channel, payload) => toHost(`send\n0\n${channel}\n${wire.pack(payload).text}`),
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
      receive: (kind, subject, text, sizes, delivery) =>
        delivery ? receiveWithFile(kind, subject, text, sizes, delivery) : accept(kind, subject, text, []),
      fileField: (delivery) => {
        const field = document.createElement('input') as PageInput;
        field.type = 'file';
        fileFields.set(delivery, field);
        return field;
      },
      heldFile: (request, index) => heldFiles.get(request)![index]!,
    },
    learnPaths: async (files) => {
      const found = (await ask('paths', `${files.length}`, '', files)) as string[];
      files.forEach((file, index) => {
        paths.set(file, found[index] ?? '');
      });
    },
    openLocalFile: async (address) => {
      const delivery = (await ask('file', '', address)) as number | null;
      return delivery ? (takeFile(delivery) ?? null) : null;
    },
  };
}
