import type { ChannelRegistry, Sender } from '../index.ts';

type Handler = (sender: Sender, ...args: unknown[]) => unknown;
type Listener = (sender: Sender, payload: unknown) => void;

/** Who answers which channel of the pages. */
export class Channels implements ChannelRegistry {
  readonly #handlers = new Map<string, Handler>();
  readonly #listeners = new Map<string, Listener[]>();

  handle(channel: string, handler: Handler): void {
    if (this.#handlers.has(channel)) throw new Error(`${channel} has a handler already`);
    this.#handlers.set(channel, handler);
  }

  on(channel: string, listener: Listener): void {
    this.#listeners.set(channel, [...(this.#listeners.get(channel) ?? []), listener]);
  }

  async request(sender: Sender, channel: string, args: unknown[]): Promise<unknown> {
    const handler = this.#handlers.get(channel);
    if (!handler) throw new Error(`No handler for ${channel}`);
    return handler(sender, ...args);
  }

  message(sender: Sender, channel: string, payload: unknown): void {
    for (const listener of this.#listeners.get(channel) ?? []) listener(sender, payload);
  }
}
