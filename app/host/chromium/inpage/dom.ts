/**
 * The little that our code in a page uses of it. The browser's own types would spread over the whole Node.js
 * side, so they are named here.
 */

export interface PageGlobals extends PageTarget {
  readonly location: { readonly href: string; readonly origin: string };
  readonly top: unknown;
  readonly document: PageTarget & {
    readonly activeElement: { readonly autofocus: boolean; blur(): void; focus(): void } | null;
    createElement(name: string): unknown;
    elementFromPoint(x: number, y: number): PageTarget | null;
  };
  readonly console: { debug(value: unknown): void };
  readonly navigation: PageTarget;
  fetch: (request: unknown, options?: unknown) => Promise<unknown>;
  readonly DataTransfer: new () => PageTransfer;
  readonly DragEvent: new (type: string, options: object) => PageEvent;
  readonly Event: new (type: string, options: object) => PageEvent;
  readonly Request: new (request: unknown, options?: unknown) => PageRequest;
  readonly Response: new (body: unknown, options: object) => object;
  readonly HTMLElement: { readonly prototype: { click(this: PageInput): void } };
  readonly TextDecoder: typeof TextDecoder;
  readonly Uint8Array: Uint8ArrayConstructor & { fromBase64(text: string): Uint8Array };
}

export interface PageTarget {
  readonly isConnected?: boolean;
  addEventListener(type: string, listener: (event: PageEvent) => void, capture: boolean): void;
  dispatchEvent(event: PageEvent): boolean;
}

export interface PageEvent {
  readonly type: string;
  readonly isTrusted: boolean;
  readonly target: PageTarget;
  readonly dataTransfer?: PageTransfer | null;
  readonly clientX?: number;
  readonly clientY?: number;
  readonly key?: string;
  readonly ctrlKey?: boolean;
  readonly metaKey?: boolean;
  readonly shiftKey?: boolean;
  readonly altKey?: boolean;
  /** Where a navigation goes. */
  readonly destination?: { readonly url: string };
  preventDefault(): void;
  stopImmediatePropagation(): void;
}

export interface PageTransfer {
  readonly files: ArrayLike<PageFile>;
  readonly items: { add(file: PageFile): void };
  dropEffect: string;
}

export interface PageFile {
  readonly name: string;
  readonly size: number;
  readonly type: string;
  arrayBuffer(): Promise<ArrayBuffer>;
  slice(start: number, end: number, type: string): PageFile;
}

export interface PageInput extends PageTarget {
  type: string;
  readonly isConnected: boolean;
  readonly files: ArrayLike<PageFile> | null;
}

export interface PageRequest {
  readonly url: string;
  readonly method: string;
  readonly headers: { get(name: string): string | null };
}
