import { expect, test, vi } from 'vitest';
import { ServiceMediator } from '../../service/base/ServiceMediator.ts';
import { webService } from '../../shared/webService.ts';
import { PodAdminService } from './PodAdminService.ts';

/** What the service raises when the admin page has posted this. */
async function raisedBy(data: unknown, loginId: () => Promise<string | null> = async () => 'shop & co') {
  const bus = new ServiceMediator();
  const logger = { log() {}, info() {}, warn: vi.fn(), error() {} };
  bus.addObserver('GetQkIdentity', null, () => ({ qk_id: 'a' }));
  const podAdmin = new PodAdminService({ serviceMediator: bus, logger }, loginId);
  bus.setServices({ podAdmin });
  const raised: [string, unknown][] = [];
  bus.follow((event, payload) => raised.push([event, payload]));
  bus.notification('AdminPostMessage', { origin: webService.origin, data: data as { type: string } });
  await new Promise(setImmediate);
  return { raised: raised.slice(1), logger };
}

const login = { type: 'QK_ADMIN_LOGIN_SUCCESS', payload: { userId: 'other' } };
const told = [
  ['SocketClientToServer', { type: 'CLIENT.LOGIN', payload: { userId: 'other', qk_id: 'a' } }],
  ['SocketClientToServer', { type: 'QK.COMMON', action: 'login', login_id: 'other' }],
];

test('a login is told to the web service, and leads to the shop that the cookie names', async () => {
  const { raised } = await raisedBy(login);
  const shop = ['AdminNavigate', { url: `${webService.origin}/shop/?t=100&id=shop%20%26%20co` }];
  expect(raised).toHaveLength(3);
  expect(raised).toEqual(expect.arrayContaining([...told, shop]));

  expect((await raisedBy(login, async () => null)).raised).toEqual(told);
  const failed = await raisedBy(login, () => Promise.reject(new Error('no store')));
  expect([failed.raised, failed.logger.warn.mock.calls.length]).toEqual([told, 1]);
});

test('a logout ends the login here first', async () => {
  const { raised } = await raisedBy({ type: 'QK_ADMIN_LOGOUT' });
  expect(raised).toEqual([
    ['AdminLoginStatus', { loggedIn: false, ts: expect.any(Number) }],
    ['AdminLogout', { ts: expect.any(Number) }],
    ['SocketClientToServer', { type: 'QK.COMMON', action: 'logout' }],
  ]);
});

test.each([[{ type: 'QK_ADMIN_LOGIN_SUCCESS' }], ['text'], [null], [{ type: 'other', payload: { userId: 'x' } }]])(
  'pays no attention to %j',
  async (data) => {
    expect((await raisedBy(data)).raised).toEqual([]);
  },
);
