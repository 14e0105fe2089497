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

type Arguments<C extends keyof RequestChannels> = Parameters<RequestChannels[C]>;
type Answer<C extends keyof RequestChannels> = ReturnType<RequestChannels[C]>;
type Answers = { [C in keyof RequestChannels]: (...args: Arguments<C>) => Answer<C> | Promise<Answer<C>> };
type Handlers = {
  [C in keyof RequestChannels]: (sender: Sender, ...args: Arguments<C>) => Answer<C> | Promise<Answer<C>>;
};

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

  /** Most requests: only the main window's own page may make them, and who asks changes nothing. */
  answer<C extends keyof RequestChannels>(channel: C, handler: Answers[C]): void {
    const answer = handler as (...args: unknown[]) => unknown;
    this.registry.handle(channel, (sender, ...args) => {
      this.demand(sender, 'mainWindow', channel);
      return answer(...args);
    });
  }

  handle<C extends keyof RequestChannels>(channel: C, rule: RequestRule<C>, handler: Handlers[C]): void {
    const answer = handler as (sender: Sender, ...args: unknown[]) => unknown;
    this.registry.handle(channel, (sender, ...args) => {
      if (rule.refusal && !this.allows(sender, rule.from)) return rule.refusal();
      this.demand(sender, rule.from, channel);
      return answer(sender, ...args);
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

  private demand(sender: Sender, from: Party | readonly Party[], channel: string): void {
    if (!this.allows(sender, from)) throw new Error(`This page may not use ${channel}`);
  }

  private allows(sender: Sender, from: Party | readonly Party[]): boolean {
    const parties = typeof from === 'string' ? [from] : from;
    return parties.some((party) => this.isFrom(sender, party));
  }
}
