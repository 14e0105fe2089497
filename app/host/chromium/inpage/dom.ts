/**
 * The little that our code in a page uses of it. The browser's own types would spread over the whole Node.js
 * side, so they are named here.
 */

export interface PageGlobals {
  readonly location: { readonly href: string; readonly origin: string };
  readonly top: unknown;
  readonly document: PageTarget;
  readonly console: { debug(value: unknown): void };
  addEventListener: PageTarget['addEventListener'];
  open: (...args: unknown[]) => unknown;
  fetch: (request: unknown, options?: unknown) => Promise<unknown>;
  readonly DataTransfer: new () => PageTransfer;
  readonly DragEvent: new (type: string, options: object) => PageEvent;
  readonly Event: new (type: string, options: object) => PageEvent;
  readonly Request: new (request: unknown, options?: unknown) => PageRequest;
  readonly Response: new (body: unknown, options: object) => unknown;
  readonly HTMLInputElement: { readonly prototype: PageInput };
  readonly Uint8Array: Uint8ArrayConstructor & { fromBase64(text: string): Uint8Array };
}

export interface PageTarget {
  addEventListener(type: string, listener: (event: PageEvent) => void, capture: boolean): void;
  dispatchEvent(event: PageEvent): boolean;
}

export interface PageEvent {
  readonly isTrusted: boolean;
  readonly target: unknown;
  readonly dataTransfer?: PageTransfer | null;
  preventDefault(): void;
  stopImmediatePropagation(): void;
}

export interface PageTransfer {
  readonly files: ArrayLike<PageFile>;
  readonly items: { add(file: PageFile): void };
}

export interface PageFile {
  readonly name: string;
  readonly size: number;
  readonly type: string;
  slice(start: number, end: number): unknown;
}

export interface PageInput extends PageTarget {
  readonly type: string;
  readonly isConnected: boolean;
  readonly files: ArrayLike<PageFile> | null;
  click(): void;
}

export interface PageRequest {
  readonly url: string;
  readonly method: string;
  readonly headers: { get(name: string): string | null };
}
