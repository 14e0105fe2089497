import { type JobChanges, JobSnapshots } from '../shared/intake/jobChanges.ts';
import { request } from './application.ts';

interface BusEvent {
  event: string;
  data: unknown;
}

let unbind: (() => void) | null = null;

/**
 * Hands every event of the main bus to the page. There is one listener a page: as long as it is bound, a
 * further call binds nothing and answers the function that ends the first.
 */
export function onMediatorEvent(callback: (event: BusEvent) => void): () => void {
  if (unbind) return unbind;
  const jobs = new JobSnapshots(
    () => request('intake:jobs:snapshot'),
    (data) => callback({ event: 'IntakeJobStatus', data }),
  );
  const relay = (payload: unknown) => {
    const { event, eventName, data } = payload as { event?: string; eventName?: string; data?: unknown };
    if (event === 'IntakeJobStatus') jobs.hear(data as JobChanges);
    else callback({ event: event ?? eventName ?? '', data });
  };
  const stops = ['mediator:event', 'mediator:notify'].map((channel) => hostPage.on(channel, relay));
  unbind = () => {
    for (const stop of stops) stop();
    unbind = null;
  };
  return unbind;
}
