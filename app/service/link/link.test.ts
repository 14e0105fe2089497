import {
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { runtime, setRuntime } from '../../node/runtime.ts';
import { config } from '../../shared/mediator/Config.ts';
import type { NotificationName } from '../../shared/mediator/events.ts';
import { WebServiceStandIn } from '../../testing/WebServiceStandIn.ts';
import { ServiceMediator } from '../base/ServiceMediator.ts';
import { QKIdentityService } from './QKIdentityService.ts';
import { SocketService } from './SocketService.ts';

const home = runtime().userDataDir;
let file: string;
const savedIdentity = () => JSON.parse(readFileSync(file, 'utf8'));

const log: string[] = [];
vi.spyOn(process.stdout, 'write').mockImplementation((text) => log.push(String(text)) > 0);

let web: WebServiceStandIn;
let socket: SocketService;
beforeEach(async () => {
  log.length = 0;
  const userDataDir = mkdtempSync(join(home, 'link-'));
  setRuntime({ ...runtime(), userDataDir });
  file = join(userDataDir, 'qk_identity.json');
  web = await new WebServiceStandIn(2500).open();
  config.remoteWsUrl = web.origin;
  config.bridgeConnectUrl = `${web.origin}/bridge/connect/`;
  config.remoteReconnectMs = 50;
});
afterEach(async () => {
  await socket.stop();
  await web.close();
});

/** The two services on a bus, and the events that it raises. */
function createLink() {
  const bus = new ServiceMediator();
  const context = { serviceMediator: bus, logger: { log() {}, info() {}, warn: vi.fn(), error() {} } };
  const identity = new QKIdentityService(context);
  socket = new SocketService(context);
  bus.setServices({ identity, socket });
  const raised: string[] = [];
  bus.follow((event) => raised.push(event));
  const hand = (feature_key: string, fields = {}) =>
    bus.notification('SocketClientToServer', { type: 'QK.COMMON', action: 'feature_log', feature_key, ...fields });
  const start = async () => {
    await identity.start();
    await socket.start();
    await vi.waitFor(() => expect(raised).toContain('SocketConnect'));
    await vi.waitFor(() => expect(identity.identity?.token).toBe(web.token));
  };
  return { bus, identity, raised, hand, start };
}

const arrived = () => web.heard('feature_log').map(({ feature_key, token }) => [feature_key, token]);

it('makes an identity, introduces itself and keeps the token; what was handed over before goes first', async () => {
  const { identity, raised, hand, start } = createLink();
  hand('early');
  web.answerNext('connect', 503);
  await start();

  const { qk_id } = identity.identity!;
  expect(qk_id).toMatch(/^[0-9a-f]{32}$/);
  expect(savedIdentity()).toMatchObject({ qk_id, token: web.token, arch: process.arch });
  if (process.platform !== 'win32') expect(statSync(file).mode & 0o777).toBe(0o600);
  expect(web.received.map(({ type }) => type)).toEqual(['QK.COMMON', 'QK.IDENTITY']);
  expect(web.received[0]).not.toHaveProperty('token');
  expect(web.received[1]).toMatchObject({ payload: { qk_id, build: { bridge: expect.anything() } } });
  expect(raised.filter((event) => event.startsWith('Socket'))).not.toContain('SocketReconnect');

  // The registration that failed is tried again with the next token message, and never after it went well.
  web.send({ type: 'SERVER.TOKEN_VALID', token: web.token });
  await vi.waitFor(() => expect(web.requests).toHaveLength(2));
  await identity.registerPublicIp(identity.identity!);
  expect(web.requests).toHaveLength(2);
  expect(web.requests.at(-1)?.body).toEqual({ qk_id });
  for (const secret of [web.token, qk_id]) expect(log.join('')).not.toContain(secret);
});

it('sends what was handed over while the line was down once, in order, with the token of that time', async () => {
  const { raised, hand, start } = createLink();
  await start();
  web.issueToken('token-2');
  await vi.waitFor(() => expect(socket.identity.token).toBe('token-2'));
  web.unplug();
  await vi.waitFor(() => expect(raised).toContain('SocketDisconnect'));
  for (const feature of ['a', 'b', 'c']) hand(feature);
  hand('own', { token: 'mine', qk_id: 'me' });
  socket.connect();
  web.plugIn();
  await vi.waitFor(() => expect(raised).toContain('SocketReconnect'));
  hand('after');
  await vi.waitFor(() => expect(arrived()).toHaveLength(5));
  expect(arrived().slice(0, 4)).toEqual([...['a', 'b', 'c'].map((feature) => [feature, 'token-2']), ['own', 'mine']]);
  expect(web.heard('feature_log')[3]).toMatchObject({ qk_id: 'me', dropped: true });
  expect(web.clientCount).toBe(1);
});

it.each(['sent away', 'refused', 'silent'])('comes back after the web service was %s', async (fault) => {
  const { raised, hand, start } = createLink();
  await start();
  if (fault === 'refused') web.refusal = 'Too many connections';
  if (fault === 'silent') web.silence();
  else web.disconnect();
  await vi.waitFor(() => expect(raised).toContain(fault === 'refused' ? 'SocketError' : 'SocketDisconnect'));
  hand('late');
  web.refusal = '';
  await vi.waitFor(() => expect(arrived()).toEqual([['late', web.token]]));
});

it('raises what the web service has to say, and no other event by its word', async () => {
  const { bus, raised, start } = createLink();
  await start();
  raised.length = 0;
  const orders = ['NestingCompleteConfirmed', 'HOTFOLDER.GET_QUEUED_LIST', 'constructor', 'CLIENT_STATUS'];
  for (const type of orders) web.send({ type, hotfolder: '/' });
  web.send({ type: 'SERVER.COMMON_RESULT', data: { type: 'NestingCompleteConfirmed' } });
  web.send({ type: 'SERVER.COMMON_RESULT', data: { type: 'COMMON.LOGIN' } });
  web.send('no JSON');
  const heard = vi.fn();
  bus.addObserver('raw' as NotificationName, null, heard);
  web.send('{"type":"SERVER.INTAKE_SUBMIT"}');
  await vi.waitFor(() => expect(raised).toContain('ServerIntakeSubmit'));
  expect(raised).toEqual([
    ...orders.map(() => 'SocketMessage'),
    ...['ServerCommonResult', 'CommonReceived', 'SocketMessage'],
    ...['ServerCommonResult', 'CommonLogin', 'CommonReceived', 'SocketMessage'],
    ...['raw', 'SocketMessage'],
    ...['ServerIntakeSubmit', 'SocketMessage'],
  ]);
  expect(heard).toHaveBeenCalledWith({ type: 'raw', payload: 'no JSON' });
});

it('introduces itself again when its token counts no longer, and an empty id does not wipe out its own', async () => {
  const known = { qk_id: 'a'.repeat(32), created_at: '2020-01-01T00:00:00.000Z', token: 'old', shop: 7 };
  writeFileSync(file, JSON.stringify(known));
  web.refusesNextToken = true;
  const { identity, start } = createLink();
  await start();
  await vi.waitFor(() => expect(web.heard('QK.IDENTITY')).toHaveLength(2));
  expect(Object.keys(web.heard('QK.IDENTITY')[1]?.['payload'] as object)).toEqual([
    'qk_id',
    'app_version',
    'platform',
    'arch',
  ]);
  await vi.waitFor(() => expect(savedIdentity().token).toBe(web.token));

  // The next token may come while the last one is still being thrown away.
  await Promise.all([{ valid: false }, { token: 'next' }].map((message) => identity.handleServerToToken(message)));
  expect(identity.identity?.token).toBe('next');

  await vi.waitFor(() => expect(web.heard('QK.IDENTITY')).toHaveLength(3));
  web.send({ type: 'SERVER.CLIENT_STATUS', token: 'new', identity: { qk_id: '', company: 'c' } });
  await vi.waitFor(() => expect(identity.identity).toMatchObject({ ...known, token: 'new', company: 'c' }));
});

it('sets an identity aside that it cannot use', async () => {
  const { identity } = createLink();
  const made = new Set<string>();
  for (const content of ['{"qk_id":"', '{"qk_id":""}', '{"qk_id":5}', 'null']) {
    writeFileSync(file, content);
    made.add((await identity.refreshIdentity()).qk_id);
    const name = readdirSync(runtime().userDataDir).find((name) => name.startsWith('qk_identity.json.unus'));
    const aside = join(runtime().userDataDir, name!);
    expect(readFileSync(aside, 'utf8')).toBe(content);
    rmSync(aside); // The next one may come within the same millisecond, by which they are named.
  }
  expect(made.size).toBe(4);
  // Two who ask at once get the same.
  rmSync(file);
  const { identity: fresh } = createLink();
  const [one, other] = await Promise.all([fresh.ensureIdentity(), fresh.ensureIdentity()]);
  expect(one.qk_id).toBe(other.qk_id);
});

// Windows lets users make no such link.
it.skipIf(process.platform === 'win32')('keeps an identity that cannot be read for a moment', async () => {
  symlinkSync('.', file);
  const asked = createLink().identity.ensureIdentity();
  await new Promise((resolve) => setTimeout(resolve, 50));
  writeFileSync(`${file}.free`, JSON.stringify({ qk_id: 'known' }));
  renameSync(`${file}.free`, file);
  expect((await asked).qk_id).toBe('known');
});

it('starts without an identity when none can be kept, and has one as soon as it can', async () => {
  const { userDataDir } = runtime();
  const blocked = join(userDataDir, 'blocked');
  writeFileSync(blocked, '');
  setRuntime({ ...runtime(), userDataDir: blocked });
  const { identity } = createLink();
  setRuntime({ ...runtime(), userDataDir });
  await identity.start();
  expect(identity.identity).toBeNull();
  rmSync(blocked);
  expect((await identity.ensureIdentity()).qk_id).toHaveLength(32);
});

it('gets another token, too, when there is no room to save it', async () => {
  const { identity, start } = createLink();
  await start();
  await vi.waitFor(() => expect(savedIdentity()).toMatchObject({ token: web.token }));
  const { userDataDir } = runtime();
  rmSync(userDataDir, { recursive: true });
  writeFileSync(userDataDir, ''); // Nothing can be written below it.
  web.token = 'next';
  web.send({ type: 'SERVER.TOKEN_VALID', valid: false });
  await vi.waitFor(() => expect(identity.identity).toMatchObject({ token: 'next' }));
});
