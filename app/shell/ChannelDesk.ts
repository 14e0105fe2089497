import type { ChannelRegistry, Sender } from '../host/index.ts';
import type { OneWayChannels, RequestChannels } from '../shared/channels.ts';

/** Pages that may use a channel. */
export type Party =
  /** The main window's own page, not a page of the web service in a child window. */
  | 'mainWindow'
  | 'managerView'
  | 'adminView'
  /** A page of exactly the web service's origin that runs with our page interface. */
  | 'webService';

/** Tells whether a message truly comes from that page. */
export type SenderCheck = (sender: Sender, party: Party) => boolean;

type Answer<C extends keyof RequestChannels> = ReturnType<RequestChannels[C]>;

export interface RequestRule<C extends keyof RequestChannels> {
  readonly from: Party | readonly Party[];
  /** What a page that may not ask gets. Without it such a request fails. */
  readonly refusal?: () => Answer<C>;
}

/**
 * The one place where messages of pages come in: every channel names who may use it, and the sender is
 * checked here before a handler sees anything.
 */
export class ChannelDesk {
  constructor(
    private readonly registry: ChannelRegistry,
    private readonly isFrom: SenderCheck,
  ) {}

  handle<C extends keyof RequestChannels>(
    channel: C,
    rule: RequestRule<C>,
    handler: (sender: Sender, ...args: Parameters<RequestChannels[C]>) => Answer<C> | Promise<Answer<C>>,
  ): void {
    this.registry.handle(channel, (sender, ...args) => {
      if (this.allows(sender, rule.from)) return handler(sender, ...(args as Parameters<RequestChannels[C]>));
      if (rule.refusal) return rule.refusal();
      throw new Error(`This page may not use ${channel}`);
    });
  }

  /** A one-way message of any other page is dropped. */
  on<C extends keyof OneWayChannels>(
    channel: C,
    from: Party | readonly Party[],
    listener: (sender: Sender, payload: OneWayChannels[C]) => void,
  ): void {
    this.registry.on(channel, (sender, payload) => {
      if (this.allows(sender, from)) listener(sender, payload as OneWayChannels[C]);
    });
  }

  private allows(sender: Sender, from: Party | readonly Party[]): boolean {
    const parties = typeof from === 'string' ? [from] : from;
    return parties.some((party) => this.isFrom(sender, party));
  }
}
