import {
  appendFileSync,
  chmodSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { access, copyFile, readdir, statfs } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, dirname, join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { isFolderWithinReach } from '../../../node/askFolder.ts';
import { runtime, setRuntime } from '../../../node/runtime.ts';
import { changeLanguage, initI18n } from '../../../shared/i18n/i18n.ts';
import type { PeerMessage } from '../../../shared/mediator/events.ts';
import { intakeStage } from '../intakeStage.ts';
import { openRetention } from '../originals/IntakeRetention.ts';
import { Originals } from '../originals/Originals.ts';
import type { ReceivedFile } from '../steps.ts';
import { DirectIntake } from './DirectIntake.ts';

vi.mock('node:fs/promises', async (original) => {
  const real = await original<typeof import('node:fs/promises')>();
  return {
    ...real,
    access: vi.fn(real.access),
    copyFile: vi.fn(real.copyFile),
    readdir: vi.fn(real.readdir),
    statfs: vi.fn(real.statfs),
  };
});

const { userDataDir } = runtime();

/** The user's own folder. */
let home: string;
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'direct-'));
  // No test finds the batches of another one.
  setRuntime({ ...runtime(), userDataDir: mkdtempSync(join(userDataDir, 'application-')) });
});
afterEach(() => rmSync(home, { recursive: true }));

/** An application that takes files in, and does nothing with them afterwards. */
async function startApplication() {
  const stage = intakeStage();
  await stage.set({});
  const { core } = stage;
  const received: ReceivedFile[] = [];
  const usage: PeerMessage[] = [];
  stage.bus.addObserver('SocketClientToServer', null, (message) => void usage.push(message));
  const troubles: unknown[] = [];
  stage.bus.addObserver('KeepUntilRead', null, (trouble) => void troubles.push(trouble));
  const originals = new Originals(core, openRetention(core));
  const direct = new DirectIntake(core, {
    originalsPolicy: (base) => originals.policy(base),
    receive: (file) => {
      received.push(file);
      setImmediate(() => core.results.markProcessed(file.ref));
    },
  });
  await core.results.init();
  await direct.start();
  const ended = () => vi.waitFor(() => expect(core.jobs.busy).toBe(false));
  return { ...stage, batches: direct.batches, direct, received, usage, troubles, ended };
}

function userFile(name: string, content = name): string {
  const path = join(home, name);
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, content);
  return path;
}

const userFiles = (count: number) => Array.from({ length: count }, (_, at) => userFile(`many/${at}.pdf`, '.'));

test('files are copied into a folder of their own, and the user’s stay as they are', async () => {
  const { direct, received, ended, base, core } = await startApplication();
  const readOnly = userFile('a.pdf');
  chmodSync(readOnly, 0o444);
  const paths = [readOnly, userFile('other/a.pdf'), userFile('b.zip'), userFile('c.txt'), home, readOnly, null];
  const answer = await direct.add(paths);
  expect(answer).toMatchObject({ accepted: 3, rejected: { format: 1, folder: 1, invalid: 1 } });
  const folder = answer.folder!;
  expect(folder.slice(base.length).replaceAll('\\', '/')).toMatch(/^\/\d{4}\/\d\d\/\d\d\/직접 접수\/\d\d_\d\d_\d\d$/);

  await ended();
  expect(readdirSync(folder).sort()).toEqual(['a (1).pdf', 'a.pdf', 'b.zip']);
  expect(readFileSync(join(folder, 'a (1).pdf'), 'utf8')).toBe('other/a.pdf');
  expect(statSync(join(folder, 'a.pdf')).mode & 0o222).toBe(0o222);
  expect(statSync(readOnly).mode & 0o222).toBe(0);
  expect(received[0]).toMatchObject({
    batchNames: ['a.pdf', 'a.pdf', 'b.zip'],
    ref: { contentCode: null, intake: { source: 'direct', direct_id: answer.id } },
  });
  expect((await core.results.load(`direct_${answer.id}`))?.direct).toMatchObject({
    formats: { pdf: 2, ai: 0, zip: 1 },
  });
});

test('a file that changes while it is copied fails alone', async () => {
  const { direct, batches, ended } = await startApplication();
  const growing = userFile('a.pdf');
  const real = vi.mocked(copyFile).getMockImplementation()!;
  vi.mocked(copyFile).mockImplementationOnce(async (...given) => {
    await real(...given);
    appendFileSync(growing, 'more');
  });
  const gone = userFile('b.pdf');
  const { folder, id } = await direct.add([growing, gone, userFile('c.pdf')]);
  rmSync(gone);
  await ended();
  expect(readdirSync(folder!)).toEqual(['c.pdf']);
  const { jobs } = (await batches.detail(id!))!;
  expect(jobs.map(({ file, state, summary }) => [file, state, summary?.['reason']])).toEqual([
    ['a.pdf', 'failed', 'size_mismatch'],
    ['b.pdf', 'failed', 'ENOENT'],
    ['c.pdf', 'done', undefined],
  ]);
});

test('a batch goes on after its share was away', async () => {
  const { direct, batches, ended, base } = await startApplication();
  const { folder, id } = await direct.add(userFiles(20));
  renameSync(base, `${base} away`);
  writeFileSync(base, ''); // Nobody can make the folder anew.
  await wait(200);
  rmSync(base);
  renameSync(`${base} away`, base);
  await ended();
  expect(readdirSync(folder!)).toHaveLength(20);
  expect((await batches.detail(id!))!.jobs.filter(({ state }) => state !== 'done')).toEqual([]);
});

test('large batches wait for the user’s word, and every check is made again then', async () => {
  const { direct, core, ended } = await startApplication();
  const paths = userFiles(101);
  expect(await direct.add(paths)).toEqual({ accepted: 0, rejected: {}, needConfirm: true, count: 101, bytes: 101 });
  rmSync(paths[0]!);
  expect(await direct.add(paths, { confirmed: true })).toMatchObject({ accepted: 100, rejected: { missing: 1 } });

  const jobs = core.jobs.jobsWhere(() => true).length;
  const tooMany = { error: 'too_many', count: 1001, max: 1000, rejected: { too_many: 1001 } };
  expect(await direct.add(userFiles(1001), { confirmed: true })).toMatchObject(tooMany);
  vi.mocked(statfs).mockResolvedValueOnce({ bavail: 2 ** 30, bsize: 1 } as Awaited<ReturnType<typeof statfs>>);
  expect(await direct.add([userFile('a.pdf', '12345')])).toEqual({
    accepted: 0,
    rejected: { disk: 1 },
    error: 'disk',
    need: 2 ** 30 + 20,
    free: 2 ** 30,
    where: 'save',
  });
  expect(await direct.add([home])).toMatchObject({ error: 'folder' });
  expect(core.jobs.jobsWhere(() => true)).toHaveLength(jobs);
  await ended();
});

test('files that have no folder to go to are not said to be added', async () => {
  const { direct, core, set } = await startApplication();
  await set({ savePath: userFile('not a folder') });
  expect(await direct.add([userFile('a.pdf')])).toEqual({
    accepted: 0,
    rejected: {},
    error: 'save_folder',
    why: 'not_dir',
  });
  expect(core.jobs.jobsWhere(() => true)).toEqual([]);
});

test('nothing is taken from a folder that the application looks after', async () => {
  const { direct, base } = await startApplication();
  writeFileSync(join(base, 'a.pdf'), '');
  expect(await direct.add([join(base, 'a.pdf')])).toEqual({
    accepted: 0,
    rejected: { managed_folder: 1 },
    error: 'none',
  });
});

test('the folder keeps the name that it got first, and no other setting is touched', async () => {
  const { direct, core, set, ended } = await startApplication();
  await set({ nameOrder: 'suffix' });
  await initI18n('ja');
  const first = await direct.add([userFile('a.pdf')]);
  await changeLanguage('en');
  const second = await direct.add([userFile('a.pdf')]);
  await changeLanguage('ko');
  expect([first, second].map(({ folder }) => basename(dirname(folder!)))).toEqual(['直接受付', '直接受付']);
  expect(await core.settings()).toMatchObject({ directFolderName: '直接受付', nameOrder: 'suffix' });
  await ended();
});

test('a batch is on the list until it is taken off, and the web service hears of its end once, in numbers', async () => {
  const { direct, batches, usage, ended } = await startApplication();
  const { id, folder } = await direct.add([userFile('customer.pdf'), userFile('b.zip')]);
  expect(await batches.remove([id!, 'none'])).toEqual({ deleted: [], busy: [id], missing: ['none'] });
  await ended();
  await vi.waitFor(() => expect(usage).toHaveLength(1));
  expect(usage[0]).toMatchObject({ event: 'direct_intake', detail: { files: 2, pdf: 1, zip: 1, ok: 2, failed: 0 } });
  expect(JSON.stringify(usage)).not.toContain('customer');

  expect(await batches.list()).toMatchObject([{ id, files: 2, entries: 2, status: 'done', folderExists: true }]);
  expect(await batches.folder(id!)).toBe(folder);
  expect(await batches.remove([id!])).toEqual({ deleted: [id], busy: [], missing: [] });
  expect(await batches.list()).toEqual([]);
  expect(await batches.detail(id!)).toMatchObject({ source: 'none', jobs: [] });
  expect(readdirSync(folder!)).toHaveLength(2);
});

test('what an application that was killed has not copied shows as interrupted', async () => {
  const killed = await startApplication();
  vi.mocked(copyFile).mockImplementationOnce(async (_, copy) => {
    writeFileSync(copy, 'half');
    await new Promise(() => {});
  });
  const { id, folder } = await killed.direct.add([userFile('a.pdf'), userFile('b.pdf')]);
  await vi.waitFor(() => expect(readdirSync(folder!)).toEqual(['.a.pdf.qkcopy']));
  await killed.core.results.flush(); // Killed in earnest, it could write nothing later.

  const { batches, usage, core, troubles } = await startApplication();
  await vi.waitFor(() => expect(readdirSync(folder!)).toEqual([]));
  expect(troubles).toEqual([
    {
      spot: 'direct_intake',
      trouble: { kind: 'directInterrupted', files: ['a.pdf', 'b.pdf'], about: [`direct_${id}`] },
    },
  ]);
  expect(usage).toMatchObject([{ detail: { files: 2, interrupted: 2 } }]);
  expect(await batches.list()).toMatchObject([{ id, status: 'interrupted' }]);
  rmSync(dirname(folder!), { recursive: true });
  expect(await batches.folder(id!)).toBe(dirname(dirname(folder!)));
  await core.results.flush();
  expect((await startApplication()).usage).toEqual([]);
});

test('the next start waits for no share that doesn’t answer', async () => {
  const { direct, core, ended } = await startApplication();
  const { id, folder } = await direct.add([userFile('a.pdf')]);
  await ended();
  await core.results.flush();
  const real = vi.mocked(readdir).getMockImplementation()!;
  onTestFinished(() => void vi.mocked(readdir).mockImplementation(real));
  vi.mocked(readdir).mockImplementation((path, options) =>
    path === folder ? new Promise(() => {}) : real(path, options),
  );
  expect(await (await startApplication()).batches.list()).toMatchObject([{ id, status: 'done' }]);
});

// On Windows, all folders of a drive share one question.
test.skipIf(process.platform === 'win32')('a dead save folder of earlier batches doesn’t block today’s', async () => {
  const { direct, batches, set, ended } = await startApplication();
  const { folder } = await direct.add([userFile('a.pdf')]);
  await ended();
  await set({ savePath: home });
  const real = vi.mocked(access).getMockImplementation()!;
  onTestFinished(() => void vi.mocked(access).mockImplementation(real));
  vi.mocked(access).mockImplementation((path) => (path === folder ? new Promise(() => {}) : real(path)));
  expect(await batches.list()).toMatchObject([{ folderExists: false }]);
  expect(await isFolderWithinReach(home)).toBe(true);
});
