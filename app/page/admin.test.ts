import { expect, test, vi } from 'vitest';

const origin = 'https://print.example';
const send = vi.fn();
const invoke = vi.fn().mockRejectedValueOnce(new Error('not now')).mockResolvedValue('n1');
const page = new EventTarget();
vi.stubGlobal('window', page);
vi.stubGlobal('hostPage', {
  invoke,
  send,
  argument: (name: string) => (name === 'web-service-origin' ? origin : ''),
});
await import('./admin.ts');
const { qkAdmin } = globalThis as unknown as { qkAdmin: { nonce: string; getNonce(): Promise<string> } };

async function isForwarded(data: unknown, from = origin): Promise<boolean> {
  send.mockClear();
  page.dispatchEvent(new MessageEvent('message', { data, origin: from }));
  await new Promise((resolve) => setTimeout(resolve));
  return send.mock.calls.length === 1;
}

test('only messages of the web service that know the nonce are passed on', async () => {
  const login = { type: 'QK_ADMIN_LOGIN_SUCCESS', nonce: 'n1' };
  expect(await isForwarded({ ...login, nonce: '' })).toBe(false); // The nonce could not be had yet.
  expect(await isForwarded(login)).toBe(true);
  expect(send).toHaveBeenCalledWith('admin:postMessage', { origin, data: login });

  expect(await isForwarded({ ...login, nonce: 'n2' })).toBe(false);
  expect(await isForwarded(login, `${origin}.evil.example`)).toBe(false);
  expect(await isForwarded({ nonce: 'n1' })).toBe(false);
  expect(await isForwarded('QK_ADMIN_LOGOUT')).toBe(false);

  expect(qkAdmin.nonce).toBe('');
  expect(await qkAdmin.getNonce()).toBe('n1');
  expect(invoke).toHaveBeenCalledTimes(2);
});
