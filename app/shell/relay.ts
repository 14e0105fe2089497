import { APP_ORIGIN, originOf } from '../shared/address.ts';
import { messageOf } from '../shared/errors.ts';
import type { IntakeJobSnapshot } from '../shared/intake/intakeJobs.ts';
import { changesSince } from '../shared/intake/jobChanges.ts';
import { reacceptFields } from '../shared/intake/orderRow.ts';
import type { ShellContext, Views } from './context.ts';

type Payload = Readonly<Record<string, unknown>> | null | undefined;

/**
 * From now on every event of the main bus also reaches the application's windows, and the manager page hears
 * of what concerns it. Windows get an event before any observer in this process has run.
 */
export function relayNotifications(
  { host, bus, stage }: ShellContext,
  views: Pick<Views, 'showIntakeProgress' | 'pushIntakeResultChanged' | 'forwardDirectChanged'>,
): void {
  let lastSnapshot: IntakeJobSnapshot | null = null;
  const forWindows = (event: string, data: unknown) => {
    if (event !== 'IntakeJobStatus') return data;
    const snapshot = data as IntakeJobSnapshot;
    const changes = changesSince(lastSnapshot, snapshot);
    lastSnapshot = snapshot;
    return changes;
  };
  bus.follow((event, data) => {
    if (event === 'IntakeJobStatus') views.showIntakeProgress(data as IntakeJobSnapshot);
    const payload = { event, data: forWindows(event, data) };
    for (const { page } of host.windows()) {
      // Windows can show pages of the web service too; the shop's events are none of their business.
      if (originOf(page.url) !== APP_ORIGIN) continue;
      try {
        page.send('mediator:event', payload);
      } catch (error) {
        // Not every value can travel to a page; whoever raised the event goes on all the same.
        console.error(`[Shell] ${event} did not reach the window: ${messageOf(error)}`);
      }
    }
    if (stage.managerView) tellManagerPage(event, data as Payload);
  });

  const tellManagerPage = (event: string, data: Payload) => {
    const submit = (fileCount: unknown) => stage.managerPage?.send('qk:intake:submit', submission(data, fileCount));
    switch (event) {
      case 'ServerIntakeSubmit':
        return submit(data?.['file_count'] ?? null);
      case 'IntakeResultChanged':
        return views.pushIntakeResultChanged(data?.['submit_id']);
      case 'IntakeDirectChanged':
        return views.forwardDirectChanged(data?.['id']);
      case 'ServerDownloadKey':
        if (data?.['source'] === 'customer_intake') submit(null);
    }
  };
}

function submission(data: Payload, fileCount: unknown) {
  return {
    submit_id: data?.['submit_id'] ?? null,
    client_label: data?.['client_label'] ?? '',
    submitted_at: data?.['submitted_at'] ?? null,
    file_count: fileCount,
    order_name: data?.['order_name'] ?? '',
    order_tel4: data?.['order_tel4'] ?? '',
    order_product_label: data?.['order_product_label'] ?? '',
    memo: data?.['memo'] ?? '',
    ...reacceptFields(data),
  };
}
