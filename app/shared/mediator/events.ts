/**
 * What travels with each bus event, a file for each area. Both buses, the application's and the window's, take their
 * types from here: an event without a row can be neither raised nor answered, and a wrong payload does not compile.
 */
import type { EventKey, NamesByKey } from './eventNames.ts';
import type { ApplicationWideEvents, SettingsRequests, TroubleRequests } from './events/application.ts';
import type { DatabaseEvents, DatabaseRequests } from './events/databases.ts';
import type { ImposeEvents } from './events/impose.ts';
import type { IntakeEvents } from './events/intake.ts';
import type { LinkEvents, LinkRequests } from './events/links.ts';
import type { NestingEvents, NestingRequests } from './events/nesting.ts';
import type { PartEvents, PartRequests } from './events/parts.ts';
import type { WindowEvents } from './events/window.ts';

export { EVENTS, type EventKey } from './eventNames.ts';
export type * from './events/databases.ts';
export type * from './events/impose.ts';
export type * from './events/intake.ts';
export type * from './events/links.ts';
export type * from './events/nesting.ts';
export type * from './events/parts.ts';
export type * from './events/window.ts';

/** Events that are told: name and payload, `undefined` for none. */
export interface Notifications extends ApplicationEvents, WindowEvents {}

/** Everybody hears these: what the application raises reaches its windows too. */
export interface ApplicationEvents
  extends ApplicationWideEvents,
    PartEvents,
    NestingEvents,
    DatabaseEvents,
    ImposeEvents,
    IntakeEvents,
    LinkEvents {}

/** Events that are asked: the first observer answers. */
export interface Requests
  extends SettingsRequests,
    TroubleRequests,
    PartRequests,
    NestingRequests,
    DatabaseRequests,
    LinkRequests {}

export type NotificationName = keyof Notifications;
export type ApplicationEvent = keyof ApplicationEvents;
export type RequestName = keyof Requests;

/** An event goes by its name or by its dotted key. */
export type Key<Name extends string> = Name | { [K in EventKey]: NamesByKey[K] extends Name ? K : never }[EventKey];
export type NameOf<K extends string> = K extends EventKey ? NamesByKey[K] : K;

export type Payload<K extends string> =
  NameOf<K> extends infer Name extends NotificationName ? Notifications[Name] : never;
/** The data argument, to be left out where the event takes none. */
export type PayloadArgument<K extends string> = undefined extends Payload<K> ? [data?: Payload<K>] : [data: Payload<K>];

export type Question<K extends string> =
  NameOf<K> extends infer Name extends RequestName ? Parameters<Requests[Name]> : never;
export type Answer<K extends string> =
  NameOf<K> extends infer Name extends RequestName ? ReturnType<Requests[Name]> : never;

/** A function that may observe the event. */
export type Handler<K extends string> =
  NameOf<K> extends infer Name
    ? Name extends RequestName
      ? (...question: Parameters<Requests[Name]>) => ReturnType<Requests[Name]> | Promise<ReturnType<Requests[Name]>>
      : Name extends NotificationName
        ? (data: Notifications[Name]) => unknown
        : never
    : never;

/** The handler methods of these events: a service that `implements Responds<'StartNesting'>` cannot miss or misspell one. */
export type Responds<Name extends NotificationName | RequestName> = {
  [N in Name as `respondTo${N}`]: Handler<N>;
};

/** Checks every `respondTo…` method of an object against the tables above. */
export type HandlersOf<Observer> = {
  [Method in keyof Observer as Method extends `respondTo${string}`
    ? Method
    : never]: Method extends `respondTo${infer Name}` ? Handler<Name> : never;
};
