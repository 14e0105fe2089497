import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { MemoryPage } from '../../host/memory/pages.ts';
import { runtime } from '../../node/runtime.ts';
import type { CustomerIntake } from '../../service/intake/CustomerIntake.ts';
import type { DirectBatchRow } from '../../shared/intake/directIntake.ts';
import { createMemoryShell } from '../memoryShell.ts';
import { createViews } from '../views/index.ts';

const SITE = 'https://www.moxtrel.invalid';
const ID = '0b8f1c52-3c4d-4e5f-8a9b-0c1d2e3f4a5b';
const warn = vi.spyOn(console, 'warn').mockImplementation(() => undefined);
const sessionFile = join(runtime().userDataDir, 'qk_auth_session.json');

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date', 'performance'] });
  writeFileSync(sessionFile, JSON.stringify({ user: { email: 'shop@print.example' } }));
});
afterEach(() => vi.useRealTimers());

/** The window with the manager page in it, and an intake service that can do what the test gives it. */
async function openIntake(intake?: Partial<CustomerIntake>) {
  const memory = await createMemoryShell();
  const views = createViews(memory.shell);
  memory.shell.desk.answer(views.answers);
  if (intake) memory.services.r2 = intake as CustomerIntake;
  const { host, window } = memory;
  host.channels.message(window.page.sender(), 'qk:manager:open');
  await vi.advanceTimersByTimeAsync(0);
  const manager = host.views[0]?.page as MemoryPage;
  return {
    ...memory,
    views,
    manager,
    askFromPage: (channel: string, ...args: unknown[]) => host.channels.request(manager.sender(), channel, ...args),
    tellFromPage: (channel: string) => host.channels.message(manager.sender(), channel),
    pushes: (channel: string) => manager.sent.filter((push) => push.channel === channel).map(({ payload }) => payload),
    events: (event: string) =>
      window.page.sent
        .map(({ payload }) => payload as { event: string; data: unknown })
        .filter((sent) => sent.event === event),
  };
}

const nothing = { accepted: 0, rejected: {} };

test.each<[string, unknown, unknown, unknown[]?]>([
  // channel, answer without the service, answer to another page, arguments
  ['intake:jobs:snapshot', null, null],
  ['intake:outline:status', null, null],
  ['intake:outline:row', null, null, ['key']],
  ['intake:outline:supported', false, false],
  ['intake:outline:apply', null, null],
  ['intake:outlinePath:check', { status: 'error', error: 'unknown' }, { status: 'error', error: 'unknown' }, [null]],
  ['intake:printCopyPath:check', { status: 'not_absolute' }, { status: 'error', error: 'unknown' }, ['copies']],
  ['intake:printCopy:retryNow', 0, 0],
  ['intake:imposeSend:retryNow', 0, 0],
  ['intake:results:detail', null, null, [{}]],
  ['intake:direct:gate', { blocked: null }, { blocked: 'sender' }],
  ['intake:direct:add', { ...nothing, error: 'unavailable' }, { ...nothing, error: 'sender' }, [['/a.pdf']]],
  ['intake:direct:pick', { ...nothing, canceled: true }, { ...nothing, error: 'sender' }],
  ['intake:direct:confirm', { ...nothing, error: 'expired' }, { ...nothing, error: 'sender' }, ['token', true]],
  ['intake:direct:list', [], []],
  ['intake:direct:detail', null, null, [ID]],
  ['intake:direct:openFolder', { ok: false, reason: 'missing' }, { ok: false }, [ID]],
  ['intake:direct:tab', { on: false }, { on: false }],
])('%s has its own answers', async (channel, withoutService, refusal, args = []) => {
  const { ask, askFromPage, services } = await openIntake();
  expect(await ask(channel, ...args)).toEqual(withoutService);
  expect(await askFromPage(channel, ...args)).toEqual(refusal);
  // A service that fails gives the same answer as none, but for the adding of files.
  services.r2 = new Proxy({}, { get: () => () => Promise.reject(new Error('customer.pdf')) }) as CustomerIntake;
  const failure = channel === 'intake:direct:add' ? { ...nothing, error: 'failed' } : withoutService;
  expect(await ask(channel, ...args)).toEqual(failure);
  expect(warn.mock.calls.join()).not.toContain('customer.pdf');
});

test('a large batch waits for the user, and its token counts once', async () => {
  const addDirectIntake = vi.fn(async (paths: readonly unknown[], { confirmed }: { confirmed: boolean }) =>
    confirmed
      ? { accepted: paths.length, rejected: {}, id: ID }
      : { ...nothing, needConfirm: true, count: paths.length },
  );
  const { ask, pushes } = await openIntake({ addDirectIntake });
  const hold = async () => ((await ask('intake:direct:add', ['/a.pdf', 5])) as { token: string }).token;

  const replaced = await hold();
  const token = await hold();
  expect(await ask('intake:direct:confirm', replaced, true)).toMatchObject({ error: 'expired' });
  expect(await ask('intake:direct:confirm', token, true)).toMatchObject({ accepted: 2 });
  expect(addDirectIntake).toHaveBeenLastCalledWith(['/a.pdf', null], { confirmed: true });
  expect(pushes('qk:direct:changed')).toEqual([{ direct_id: ID, new: true }]);
  expect(await ask('intake:direct:confirm', token, true)).toMatchObject({ error: 'expired' });

  const declined = await hold();
  expect(await ask('intake:direct:confirm', declined, 'yes')).toEqual({ ...nothing, canceled: true });
  const old = await hold();
  vi.advanceTimersByTime(600_001);
  expect(await ask('intake:direct:confirm', old, true)).toMatchObject({ error: 'expired' });
});

test('nobody puts in files without a login', async () => {
  writeFileSync(sessionFile, '{}');
  const { ask, host } = await openIntake({ addDirectIntake: () => Promise.reject(new Error('must not be asked')) });
  host.dialogs.files = ['/a.pdf'];
  for (const channel of ['intake:direct:add', 'intake:direct:pick']) {
    expect(await ask(channel, ['/a.pdf'])).toEqual({ ...nothing, blocked: 'login' });
  }
  expect(host.dialogs.shown).toEqual([]);
});

test('the folder of a submission is opened, or the nearest one that is there', async () => {
  const day = mkdtempSync(join(runtime().userDataDir, 'intake-'));
  const exact = join(day, 'customer');
  const resolveIntakeFolderLadder = vi.fn<CustomerIntake['resolveIntakeFolderLadder']>(async () => [exact, day]);
  const { askFromPage, host, services } = await openIntake();
  const open = () => askFromPage('qk:intake:open-folder', { submit_id: 7, order_name: 'Kim', reaccept_notice_id: 3 });

  expect(await open()).toEqual({ ok: false, reason: 'r2_unavailable' });
  services.r2 = { resolveIntakeFolderLadder } as Partial<CustomerIntake> as CustomerIntake;
  expect(await open()).toEqual({ ok: true, opened: day, exact: false });
  const order = { name: 'Kim', tel4: '', product: '', reaccept_notice_id: '3' };
  expect(resolveIntakeFolderLadder).toHaveBeenCalledWith('', '', order, { submitId: '7' });
  mkdirSync(exact);
  expect(await open()).toEqual({ ok: true, opened: exact, exact: true });
  expect(host.desktop.openedPaths).toEqual([day, exact]);

  host.desktop.openPathError = 'no file browser';
  expect(await open()).toEqual({ ok: false, reason: 'open_failed', detail: 'no file browser' });
  resolveIntakeFolderLadder.mockResolvedValue([join(day, 'none')]);
  expect(await open()).toEqual({ ok: false, reason: 'not_downloaded_yet', expected: join(day, 'none') });
  resolveIntakeFolderLadder.mockResolvedValue(null);
  expect(await open()).toEqual({ ok: false, reason: 'no_base_dir' });
});

test('changes of a result reach the manager page at most once a second, each submission on its own', async () => {
  const { views, pushes } = await openIntake();
  views.pushIntakeResultChanged('a');
  vi.setSystemTime(Date.now() - 3_600_000); // The clock is set back.
  for (const id of ['a', 'b', 'a']) views.pushIntakeResultChanged(id);
  views.pushIntakeResultChanged(undefined);
  expect(pushes('qk:intake:result-changed')).toEqual([{ submit_id: 'a' }, { submit_id: 'b' }]);
  vi.advanceTimersByTime(999);
  expect(pushes('qk:intake:result-changed')).toHaveLength(2);
  vi.advanceTimersByTime(1);
  expect(pushes('qk:intake:result-changed').slice(2)).toEqual([{ submit_id: 'a' }]);
});

test('the manager page lists, opens and deletes direct batches', async () => {
  const { askFromPage, ask, manager, host, events, pushes } = await openIntake({
    listDirectIntakes: async () => [{ id: ID, at: 0, folder: '/secret' }] as unknown as DirectBatchRow[],
    directIntakeFolder: async () => '/intake/direct',
    deleteDirectIntakes: async (ids) => ({ deleted: [...ids], busy: ['x'], missing: [] }),
  });
  expect(await askFromPage('qk:direct:list')).toMatchObject([{ direct_id: ID, created_at: '' }]);
  expect(await askFromPage('qk:direct:open-folder', ID)).toEqual({ ok: true });
  expect(await askFromPage('qk:direct:open-folder', '..')).toEqual({ ok: false });
  expect(await askFromPage('qk:direct:open-result', ID)).toEqual({ ok: true });
  expect(events('IntakeJobsOpenDirect')).toEqual([{ event: 'IntakeJobsOpenDirect', data: { id: ID } }]);

  const key = `direct:${ID}`;
  expect(await askFromPage('qk:direct:delete', Array(101).fill(key))).toEqual({
    ok: false,
    deleted: 0,
    error: 'too_many',
    max: 100,
  });
  const deletion = { ok: true, deleted: 1, busy: 1, missing: 0, invalid: 1 };
  expect(await askFromPage('qk:direct:delete', [key, key, 'nonsense'])).toEqual(deletion);
  expect(pushes('qk:direct:changed')).toEqual([{ direct_id: ID, removed: true }]);

  expect(await ask('qk:direct:list')).toEqual([]);
  expect(await host.channels.request(manager.sender(SITE, false), 'qk:direct:list')).toEqual([]);
  await manager.load(`${SITE}.evil.example`);
  expect(await askFromPage('qk:direct:delete', [key])).toMatchObject({ error: 'sender' });
});

test('the window hides its own list while the manager page shows the batches', async () => {
  const { tellFromPage, manager, events, ask, host, window } = await openIntake();
  const states = () => events('IntakeDirectTabState').map(({ data }) => (data as { on: boolean }).on);

  tellFromPage('qk:direct:announce');
  await manager.reload();
  vi.advanceTimersByTime(200);
  tellFromPage('qk:direct:announce');
  vi.advanceTimersByTime(5000);
  expect(states()).toEqual([true]);
  expect(await ask('intake:direct:tab')).toEqual({ on: true });

  await manager.reload();
  vi.advanceTimersByTime(600);
  expect(states()).toEqual([true, false]);

  tellFromPage('qk:direct:announce');
  host.channels.message(window.page.sender(), 'qk:manager:close');
  await vi.advanceTimersByTimeAsync(0);
  expect(states()).toEqual([true, false, true, false]);
});
