import { mkdirSync, readdirSync, renameSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { ACCESS_TIMEOUT_MS } from '../../node/askFolder.ts';
import { intakeFolderRef } from '../../shared/intake/orderInfo.ts';
import { IntakeCore } from './IntakeCore.ts';
import { intakeStage } from './intakeStage.ts';
import { LeftFiles } from './LeftFiles.ts';
import { openRetention } from './originals/IntakeRetention.ts';
import { Originals } from './originals/Originals.ts';
import type { ReceivedFile } from './steps.ts';

/** A folder on a share that doesn't answer until `answer` is called; `looked` hears of each answer. */
const share = vi.hoisted(() => ({ folder: '', answer: () => {}, looked: (_: string) => {} }));
vi.mock('node:fs/promises', async (load) => {
  const real = await load<typeof import('node:fs/promises')>();
  const answer = new Promise<void>((resolve) => {
    share.answer = resolve;
  });
  return {
    ...real,
    stat: async (path: string) => {
      if (path === share.folder) await answer;
      const status = await real.stat(path);
      share.looked(path);
      return status;
    },
  };
});

const stage = intakeStage();
const folder = join(stage.base, 'Kim');

/** A file that this run receives; the next one finds it among what was left. */
async function received(name: string): Promise<ReceivedFile> {
  const { core } = stage;
  stage.put({ [`Kim/${name}`]: name });
  const intake = { ...intakeFolderRef('', '', null, 'S1'), order_product_option: '' };
  const about = { file: name, folder, intake, contentCode: name, origName: name };
  const fileKey = core.jobs.add('download', about);
  core.jobs.finish(fileKey, 'done');
  const policy = await new Originals(core, openRetention(core)).policy(stage.base);
  const facts = { targetDir: folder, contentCode: name, submitId: 'S1', id: null, order: {}, clientLabel: '' };
  const file = { ...facts, filePath: join(folder, name), ref: { ...about, fileKey }, policy };
  await core.unfinished.begin(file);
  return file;
}

test('files are taken up again where they are, as soon as they are within reach', async () => {
  const [still, renamed, putAway, deleted] = [
    await received('a.pdf'),
    await received('b.pdf'),
    await received('c.pdf'),
    await received('d.pdf'),
  ];
  const { unfinished, results } = stage.core;
  await unfinished.change(renamed.ref, { renamedTo: join(folder, 'b_2p.pdf') });
  renameSync(renamed.filePath, join(folder, 'b_2p.pdf'));
  mkdirSync(join(folder, '위험'));
  await unfinished.change(putAway.ref, { movedTo: join(folder, '위험/c.pdf') });
  renameSync(putAway.filePath, join(folder, '위험/c.pdf'));
  rmSync(deleted.filePath);
  stage.put({ 'part of e.pdf': '' });
  await unfinished.change((await received('e.pdf')).ref, { from: join(stage.base, 'part of e.pdf') });
  rmSync(join(folder, 'e.pdf')); // The application ended before it was there.
  await results.flush();

  const next = new IntakeCore({ serviceMediator: stage.bus, logger: console });
  const taken: ReceivedFile[] = [];
  const left = new LeftFiles(next, {
    receive: (file) => void taken.push(file),
    reopen: async () => undefined,
    expectListed: () => undefined,
  });
  renameSync(stage.base, `${stage.base} away`);
  await left.goOn();
  expect(taken).toEqual([]);

  renameSync(`${stage.base} away`, stage.base);
  share.folder = stage.base;
  vi.useFakeTimers();
  const attempt = left.goOn();
  await vi.advanceTimersByTimeAsync(ACCESS_TIMEOUT_MS);
  await attempt;
  vi.useRealTimers();
  expect(taken).toEqual([]);

  share.answer();
  await vi.waitFor(() => expect(taken).not.toEqual([]));
  await left.goOn();
  const files = ['a.pdf', 'b_2p.pdf', 'c.pdf'];
  expect(taken.map(({ filePath }) => filePath)).toEqual(files.map((name) => join(folder, name)));
  expect(readdirSync(folder)).toEqual([...files, '위험']);
  expect(taken[0]).toMatchObject({ ref: { file: 'a.pdf', contentCode: 'a.pdf' }, policy: still.policy });
  // One that is gone must not keep the others from being judged.
  const { files: known } = (await next.results.load('S1'))!;
  expect(Object.entries(known).map(([name, { processed }]) => [name, processed])).toEqual([
    ['d.pdf', true],
    ['e.pdf', undefined], // It is still to come.
    ...files.map((name) => [name, undefined]),
  ]);
});

test('a file on which the application ended each time is named to the user, and left alone', async () => {
  const told: unknown[] = [];
  stage.bus.addObserver('KeepUntilRead', null, ({ trouble }) => void told.push(trouble));
  const [hopeless, other] = [await received('f.pdf'), await received('g.pdf')];
  await stage.core.unfinished.change(hopeless.ref, { tries: 5 });
  await stage.core.unfinished.change(other.ref, { tries: 4 });
  const taken: string[] = [];
  const receive = ({ ref: { file } }: ReceivedFile) => void taken.push(file);
  const next = new IntakeCore({ serviceMediator: stage.bus, logger: console });
  await new LeftFiles(next, { receive, reopen: async () => undefined, expectListed: () => undefined }).goOn();
  expect(told).toEqual([{ kind: 'filesGivenUp', files: ['f.pdf'], about: [hopeless.filePath] }]);
  expect(taken.filter((file) => /^[fg]/.test(file))).toEqual(['g.pdf']);
});

test('a file whose share goes away just as it is taken up follows later, and is not fetched again meanwhile', async () => {
  await stage.core.unfinished.change((await received('h.pdf')).ref, { untoldKey: 'h' });
  const taken: string[] = [];
  const listed: string[] = [];
  const next = new IntakeCore({ serviceMediator: stage.bus, logger: console });
  const left = new LeftFiles(next, {
    receive: ({ filePath }) => void taken.push(filePath),
    reopen: async () => undefined,
    expectListed: (key) => void listed.push(key),
  });
  share.looked = (path) => {
    if (path !== stage.base) return;
    share.looked = () => {};
    renameSync(path, `${path} away`);
  };
  await left.goOn();
  expect([taken, listed]).toEqual([[], ['h']]);
  renameSync(`${stage.base} away`, stage.base);
  await vi.waitFor(() => expect(taken).toContain(join(folder, 'h.pdf')));
  expect(listed).toEqual(['h']);
});
