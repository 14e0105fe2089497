import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { runtime } from '../../node/runtime.ts';
import type { ServiceRegistry } from '../../service/base/ServiceRegistry.ts';
import { createMemoryShell } from '../memoryShell.ts';
import { startServices } from '../startServices.ts';
import { createViews } from '../views/index.ts';

const QK_ID = '0123456789abcdef0123456789abcdef';
const sessionFile = join(runtime().userDataDir, 'qk_auth_session.json');

const log: string[] = [];
vi.spyOn(process.stdout, 'write').mockImplementation((text) => log.push(String(text)) > 0);

beforeEach(() => {
  log.length = 0;
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] });
});
afterEach(() => vi.useRealTimers());

/** The shell with a web service that confirms every login at once, even while the message is being sent. */
async function createLogin() {
  const memory = await createMemoryShell();
  const views = createViews(memory.shell);
  memory.shell.desk.answer(views.answers);
  const identity = { qk_id: QK_ID, hostname: 'press-1', token: 'secret-token' };
  const link = { connected: true, sent: [] as Record<string, unknown>[], confirm: true as boolean | null };
  const socket = {
    connected: true,
    identity: {} as { token?: string },
    send(message: object) {
      link.sent.push({ ...message });
      if (link.confirm !== null) views.resolveAuthInitAck({ qkId: QK_ID, ok: link.confirm });
    },
  };
  const services = { identity: { identity, ensureIdentity: async () => identity }, socket };
  Object.assign(memory.services, services);
  const logIn = () => memory.ask('qk:auth:loginAdmin') as Promise<{ ok: boolean; state: string; error?: string }>;
  const pushes = () => memory.window.page.sent.filter(({ channel }) => channel === 'qk:auth:complete');
  return { ...memory, views, identity, link, socket, logIn, pushes };
}

test('a login goes to the browser and comes back, once', async () => {
  const { views, link, logIn, host, pushes, ask } = await createLogin();
  expect(await ask('qk:account:getInfo')).toEqual({ email: null, hostname: 'press-1', qkId: '01234567' });

  const { ok, state } = await logIn();
  expect(ok).toBe(true);
  expect(state).toMatch(/^[0-9a-f]{64}$/);
  expect(link.sent).toEqual([
    {
      type: 'QK.COMMON',
      action: 'auth_init',
      qk_id: QK_ID,
      token: 'secret-token',
      state,
      purpose: 'admin_login',
      ttl_seconds: 300,
    },
  ]);
  expect(host.desktop.openedAddresses).toEqual([
    `https://www.moxtrel.invalid/login?state=${state}&source=desktop&lang=ko`,
  ]);

  const user = { email: 'shop@print.example' };
  const completion = { state, user, companyId: 'c1', qkId: QK_ID, redirectUrl: 'HTTPS://print.example/done' };
  views.completeAdminLogin(completion);
  views.completeAdminLogin(completion);
  await vi.waitFor(() => expect(pushes()).toHaveLength(1));
  expect(pushes()[0]?.payload).toEqual({ user, redirectUrl: completion.redirectUrl, sessionSaved: true });
  expect(host.windows().map(({ page }) => page.url)).toContain(completion.redirectUrl);
  expect(JSON.parse(readFileSync(sessionFile, 'utf8'))).toMatchObject({ companyId: 'c1', qkId: QK_ID, user });

  expect(log.join('')).toContain('accepted=false reason=unknown_state');
  for (const secret of [state, 'secret-token', user.email, QK_ID]) expect(log.join('')).not.toContain(secret);

  // The next run knows the user, until they log out.
  const { ask: askLater } = await createLogin();
  expect(await askLater('qk:auth:getCached')).toEqual({ user });
  expect(await askLater('qk:auth:logout')).toEqual({ ok: true });
  expect(await askLater('qk:auth:getCached')).toEqual({ user: null });
  expect(existsSync(sessionFile)).toBe(false);
});

test('the web service is heard while the services still start', async () => {
  const { shell, services, views } = await createLogin();
  const registry = { startAll: () => new Promise(() => undefined) } as unknown as ServiceRegistry;
  void startServices(shell, registry, views);
  const { completeAdminLogin: onAuthComplete, resolveAuthInitAck: onAuthInitAck } = views;
  await vi.waitFor(() => expect(services).toMatchObject({ identity: { onAuthComplete, onAuthInitAck } }));
});

test('a completion is refused when its state is too old, and its redirect when it is no web address', async () => {
  const { views, logIn, host, pushes } = await createLogin();
  const late = await logIn();
  vi.advanceTimersByTime(301_000);
  views.completeAdminLogin({ state: late.state, user: { name: 'x' } });
  expect(log.at(-1)).toContain('reason=expired');

  const { state } = await logIn();
  views.completeAdminLogin({ state, redirectUrl: 'file:///etc/passwd' });
  await vi.waitFor(() => expect(pushes()).toHaveLength(1));
  expect(pushes()[0]?.payload).toEqual({ user: null, redirectUrl: null, sessionSaved: null });
  expect(host.windows()).toHaveLength(1);
});

type Login = Awaited<ReturnType<typeof createLogin>>;

test.each<[string, number, (login: Login) => void]>([
  ['socket_not_connected', 0, ({ services }) => delete services.socket],
  ['qk_id_unavailable', 0, ({ services }) => delete services.identity],
  ['qk_id_unavailable', 10_000, ({ services }) => (services.identity!.ensureIdentity = () => new Promise(() => {}))],
  ['token_missing', 5200, ({ identity }) => (identity.token = '')],
  [
    'auth_init_failed',
    0,
    ({ socket }) =>
      (socket.send = () => {
        throw new Error('closed');
      }),
  ],
  ['auth_init_unconfirmed', 0, ({ link }) => (link.confirm = false)],
  ['auth_init_unconfirmed', 8000, ({ link }) => (link.confirm = null)],
  ['open_failed', 0, ({ host }) => (host.desktop.openAddress = () => Promise.reject(new Error('no browser')))],
  ['open_timeout', 10_000, ({ host }) => (host.desktop.openAddress = () => new Promise(() => {}))],
])('answers %s after %i ms', async (error, ms, breakIt) => {
  const login = await createLogin();
  breakIt(login);
  const answer = login.logIn();
  await vi.advanceTimersByTimeAsync(ms);
  expect(await answer).toEqual({ ok: false, error });
  const { state } = login.link.sent[0] ?? {};
  if (state) {
    // Only a browser that is merely slow may still complete the login.
    login.views.completeAdminLogin({ state });
    expect(log.at(-1)).toContain(error === 'open_timeout' ? 'accepted=true' : 'reason=unknown_state');
  }
});

test('a login shows the newest token, which the link may know alone', async () => {
  const { socket, link, logIn } = await createLogin();
  socket.identity.token = 'newer';
  await logIn();
  expect(link.sent).toMatchObject([{ token: 'newer' }]);
});

test('a token that comes late is waited for, and a newer attempt takes over the confirmation', async () => {
  const { identity, socket, link, logIn, views } = await createLogin();
  socket.identity.token = 'declared invalid';
  identity.token = '';
  link.confirm = null;
  const first = logIn();
  await vi.advanceTimersByTimeAsync(3000);
  identity.token = socket.identity.token = 'late';
  await vi.advanceTimersByTimeAsync(200);
  const second = logIn();
  await vi.advanceTimersByTimeAsync(0);
  views.resolveAuthInitAck({ qkId: QK_ID, ok: true });
  expect(await first).toEqual({ ok: false, error: 'auth_init_unconfirmed' });
  expect(await second).toMatchObject({ ok: true });
});

test('other pages than the window can not ask for the login', async () => {
  const { host } = await createLogin();
  const stranger = (await host.openWindow({ title: '', width: 1, height: 1 })).page;
  await stranger.load('https://www.moxtrel.invalid/');
  await expect(host.channels.request(stranger.sender(), 'qk:auth:getCached')).rejects.toThrow('may not use');
});
