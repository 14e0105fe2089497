import type { ServiceMediator } from './ServiceMediator.ts';

export interface ServiceContext {
  readonly serviceMediator: ServiceMediator;
  readonly logger?: ServiceConsole;
}

/** Where a service writes its lines; the application passes the console, which reaches the main log. */
export type ServiceConsole = Pick<Console, 'log' | 'info' | 'warn' | 'error'>;

/**
 * The base of every service of the main process. A method named `respondTo` plus an event name answers that event:
 * declare it as a method of the service's own class, an arrow function in a field is not found.
 */
export class Service {
  readonly mediator: ServiceMediator;
  readonly logger: ServiceConsole;

  constructor(readonly ctx: ServiceContext) {
    this.mediator = ctx.serviceMediator;
    this.logger = ctx.logger ?? console;
  }

  async start(): Promise<void> {}

  async stop(): Promise<void> {}
}
