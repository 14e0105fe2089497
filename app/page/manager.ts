/** What the web service's manager page may ask of the application: `window.qkManager`. */
import type { PushChannels } from '../shared/channels/index.ts';
import { intakeRow } from '../shared/intake/orderRow.ts';
import { listen, publish, request, send } from './application.ts';

const MOST_ROWS = 200;
/** One more than the application accepts, so that a list that is too long still arrives as too long. */
const MOST_KEYS = 101;
const LONGEST_ID = 64;
const LONGEST_KEY = 80;

publish('qkManager', {
  version: hostPage.argument('qk-version'),

  openIntakeFolder: (row: unknown) => request('qk:intake:open-folder', intakeRow(row)),
  getIntakeResults: (rows: unknown) => request('qk:intake:result-summaries', first(MOST_ROWS, rows).map(intakeRow)),
  openIntakeResult: (row: unknown) => request('qk:intake:open-result', intakeRow(row)),
  onIntakeSubmit: (callback: unknown) => subscribe('qk:intake:submit', callback, (submission) => submission),
  onIntakeResultChanged: (callback: unknown) =>
    subscribe('qk:intake:result-changed', callback, ({ submit_id }) => ({ submit_id: text(submit_id) })),
  fileDragHint: () => send('qk:manager:file-drag'),

  getDirectIntakeList: () => request('qk:direct:list'),
  openDirectIntakeFolder: (id: unknown) => request('qk:direct:open-folder', text(id, LONGEST_ID)),
  openDirectIntakeResult: (id: unknown) => request('qk:direct:open-result', text(id, LONGEST_ID)),
  deleteDirectIntake: (keys: unknown) =>
    request(
      'qk:direct:delete',
      first(MOST_KEYS, keys).map((key) => text(key, LONGEST_KEY)),
    ),
  onDirectIntakeChanged: (callback: unknown) =>
    subscribe('qk:direct:changed', callback, (change) => ({
      direct_id: text(change.direct_id),
      ...(change.new === true && { new: true }),
      ...(change.removed === true && { removed: true }),
    })),
  announceDirectTab: () => send('qk:direct:announce'),
  withdrawDirectTab: () => send('qk:direct:withdraw'),
});

/** Calls the page with what it may know of a push. A mistake in its callback is the page's own. */
function subscribe<C extends keyof PushChannels>(
  channel: C,
  callback: unknown,
  select: (payload: PushChannels[C]) => unknown,
): () => void {
  if (typeof callback !== 'function') return () => undefined;
  return listen(channel, (payload) => {
    try {
      callback(select(payload));
    } catch {}
  });
}

function first(most: number, list: unknown): unknown[] {
  return Array.isArray(list) ? list.slice(0, most) : [];
}

function text(value: unknown, longest = Number.POSITIVE_INFINITY): string {
  return String(value ?? '').slice(0, longest);
}
