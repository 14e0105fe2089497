import { beforeEach, expect, test, vi } from 'vitest';

interface ManagerInterface {
  version: string;
  getIntakeResults(rows: unknown): Promise<unknown>;
  openIntakeFolder(row: unknown): Promise<unknown>;
  deleteDirectIntake(keys: unknown): Promise<unknown>;
  onDirectIntakeChanged(callback: unknown): () => void;
}

const invoke = vi.fn(async (_channel: string, ..._args: unknown[]): Promise<unknown> => undefined);
const listeners = new Map<string, (payload: unknown) => void>();
vi.stubGlobal('hostPage', {
  invoke,
  on: (channel: string, listener: (payload: unknown) => void) => {
    listeners.set(channel, listener);
    return () => listeners.delete(channel);
  },
  argument: (name: string) => (name === 'qk-version' ? '1.2.3' : ''),
});
await import('./manager.ts');
const { qkManager } = globalThis as unknown as { qkManager: ManagerInterface };

beforeEach(() => invoke.mockClear());

test('lists are cut and values made text before they leave the page', async () => {
  const row = { submit_id: 17, reaccept_notice_id: '', extra: 'x' };
  await qkManager.getIntakeResults(Array(250).fill(row));
  await qkManager.getIntakeResults('no list');
  await qkManager.deleteDirectIntake(Array(150).fill('k'.repeat(100)));
  const [results, noResults, deletion] = invoke.mock.calls.map(([, argument]) => argument as unknown[]);
  expect(results).toHaveLength(200);
  expect(results?.[0]).toEqual({
    submit_id: '17',
    client_label: '',
    submitted_at: '',
    order_name: '',
    order_tel4: '',
    order_product_label: '',
  });
  expect(noResults).toEqual([]);
  expect(deletion).toHaveLength(101);
  expect(deletion?.[0]).toBe('k'.repeat(80));
});

test('a push reaches the callback with nothing but its known fields, and a faulty callback harms nobody', () => {
  const push = (payload: unknown) => listeners.get('qk:direct:changed')?.(payload);
  const seen: unknown[] = [];
  const stop = qkManager.onDirectIntakeChanged((change: unknown) => {
    seen.push(change);
    throw new Error('a mistake of the page');
  });
  push({ direct_id: 5, new: 'yes', removed: true, folder: '/secret' });
  expect(seen).toEqual([{ direct_id: '5', removed: true }]);
  stop();
  expect(listeners.size).toBe(0);
  qkManager.onDirectIntakeChanged('no function')();
  expect(listeners.size).toBe(0);
});

test('the page can read its interface but not replace it', () => {
  expect(qkManager.version).toBe('1.2.3');
  expect(() => Object.assign(globalThis, { qkManager: {} })).toThrow(TypeError);
  expect(() => Object.assign(qkManager, { version: 'x' })).toThrow(TypeError);
});
