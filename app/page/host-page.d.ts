/**
 * What the host gives each page interface script, and nothing else on the page can reach.
 * The script decides what of it the page may use.
 */
interface HostPageInterface {
  /** Request on a channel of the application; rejects with the handler's message. */
  invoke(channel: string, ...args: unknown[]): Promise<unknown>;
  /** One-way message. */
  send(channel: string, payload?: unknown): void;
  /** Listens to pushes of the application; answers a stop function. */
  on(channel: string, listener: (payload: unknown) => void): () => void;
  /** Path on disk of a file that the user dropped or chose; the empty text when it is not known. */
  pathForFile(file: File): string;
  /** A value that the application gave this page when it was made; the empty text when absent. */
  argument(name: string): string;
}

declare const hostPage: HostPageInterface;
