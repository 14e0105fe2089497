import { beforeEach, expect, test, vi } from 'vitest';

const webService = 'https://print.example';
const invoke = vi.fn();
const listeners = new Map<string, (payload: unknown) => void>();
const page = Object.assign(new EventTarget(), { postMessage: vi.fn() });
vi.stubGlobal('window', page);
vi.stubGlobal('hostPage', {
  invoke,
  on(channel: string, listener: (payload: unknown) => void) {
    listeners.set(channel, listener);
    return () => listeners.delete(channel);
  },
});
const { pageInterface: qk } = await import('./pageInterface.ts');
const { answerProofRequests } = await import('./deviceProof.ts');

beforeEach(() => {
  invoke.mockReset().mockResolvedValue('answer');
  page.postMessage.mockClear();
});

test('a request outside the list fails in the page', async () => {
  expect(await qk.invoke('settings:load', 'language')).toBe('answer');
  expect(invoke).toHaveBeenCalledWith('settings:load', 'language');
  await expect(qk.invoke('admin:getNonce' as 'app:get-version')).rejects.toThrow('Channel not allowed: admin:getNonce');
  expect(invoke).toHaveBeenCalledTimes(1);
});

test('one listener a page hears the main bus, until it is unbound', () => {
  const heard: unknown[] = [];
  const unbind = qk.onMediatorEvent((event) => heard.push(event));
  expect(qk.onMediatorEvent(() => heard.push('second'))).toBe(unbind);
  listeners.get('mediator:event')?.({ event: 'NestComplete', data: 1 });
  listeners.get('mediator:notify')?.({ eventName: 'NestError' });
  expect(heard).toEqual([{ event: 'NestComplete', data: 1 }, { event: 'NestError' }]);

  unbind();
  expect(listeners.size).toBe(0);
  qk.onMediatorEvent((event) => heard.push(event));
  listeners.get('mediator:event')?.({ event: 'Again' });
  expect(heard.at(-1)).toEqual({ event: 'Again' });
});

test('only the web service gets proof of this computer', async () => {
  answerProofRequests(webService);
  const ask = async (data: unknown, origin = webService) => {
    page.dispatchEvent(new MessageEvent('message', { data, origin }));
    await new Promise((resolve) => setTimeout(resolve));
    return page.postMessage.mock.lastCall;
  };
  const hello = { type: 'QK_HELLO', nonce: 'n' };
  for (const [data, origin] of [
    [hello, `${webService}.evil.example`],
    [hello, 'https://app.moxtrel.invalid'],
    [{ type: 'QK_HELLO', nonce: 5 }],
    [null],
  ] as const) {
    expect(await ask(data, origin)).toBeUndefined();
  }
  expect(invoke).not.toHaveBeenCalled();

  expect(await ask(hello)).toEqual([{ type: 'QK_PROOF', signature: 'answer' }, webService]);
  invoke.mockRejectedValue(new Error('No device key'));
  expect(await ask(hello)).toEqual([{ type: 'QK_PROOF', error: 'SIGN_FAIL' }, webService]);
});
