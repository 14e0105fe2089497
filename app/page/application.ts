import type { OneWayChannels, PushChannels, RequestChannels } from '../shared/channels/index.ts';

/** The application's channels as a page interface script uses them, with their types. */
export function request<C extends keyof RequestChannels>(
  channel: C,
  ...args: Parameters<RequestChannels[C]>
): Promise<ReturnType<RequestChannels[C]>> {
  return hostPage.invoke(channel, ...args) as Promise<ReturnType<RequestChannels[C]>>;
}

export function send<C extends keyof OneWayChannels>(
  channel: C,
  ...[payload]: undefined extends OneWayChannels[C] ? [OneWayChannels[C]?] : [OneWayChannels[C]]
): void {
  hostPage.send(channel, payload);
}

/** Answers a function that stops listening. */
export function listen<C extends keyof PushChannels>(
  channel: C,
  listener: (payload: PushChannels[C]) => void,
): () => void {
  return hostPage.on(channel, (payload) => listener(payload as PushChannels[C]));
}

/** Makes an object of the page interface part of the page, which can neither change nor replace it. */
export function publish(name: string, members: object): void {
  Object.defineProperty(globalThis, name, { value: Object.freeze(members), enumerable: true });
}
