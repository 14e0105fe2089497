import type { ChannelRegistry, Sender } from '../host/index.ts';
import type { OneWayChannels, RequestChannels } from '../shared/channels/index.ts';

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

type Request = (...args: never[]) => unknown;
type Answering<Call extends Request> = (...args: Parameters<Call>) => ReturnType<Call> | Promise<ReturnType<Call>>;

/** For requests that other pages may make too, or that a page without the right gets a plain value for. */
interface GuardedAnswer<Call extends Request> {
  /** The main window's own page when it says nothing else. */
  readonly from?: Party | readonly Party[];
  /** What a page that may not ask gets. Without it such a request fails. */
  readonly refusal?: ReturnType<Call>;
  readonly answer: Answering<Call>;
}

/**
 * How the requests of an area are answered. Most are functions: only the main window's own page may make them.
 * A request of the area that has no answer does not compile.
 */
export type Answers<Channels> = {
  readonly [C in keyof Channels]: Channels[C] extends Request
    ? Answering<Channels[C]> | GuardedAnswer<Channels[C]>
    : never;
};

/**
 * The one place where messages of pages come in: every channel names who may use it, and the sender is
 * checked here before anybody sees the message.
 */
export class ChannelDesk {
  constructor(
    private readonly registry: ChannelRegistry,
    private readonly isFrom: SenderCheck,
  ) {}

  answer(answers: Partial<Answers<RequestChannels>>): void {
    for (const [channel, answer] of Object.entries(answers)) {
      const rule = (typeof answer === 'function' ? { answer } : answer) as GuardedAnswer<Request>;
      const { from = 'mainWindow' } = rule;
      const respond = rule.answer as (...args: unknown[]) => unknown;
      this.registry.handle(channel, (sender, ...args) => {
        if (this.allows(sender, from)) return respond(...args);
        if ('refusal' in rule) return rule.refusal;
        throw new Error(`This page may not use ${channel}`);
      });
    }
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
