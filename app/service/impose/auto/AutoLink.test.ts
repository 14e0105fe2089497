import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  statSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { basename, join } from 'node:path';
import { beforeEach, expect, test, vi } from 'vitest';
import { runtime } from '../../../node/runtime.ts';
import { localDay } from '../../../shared/impose/autoRules.ts';
import type { ImposeJob } from '../../../shared/impose/imposeJobs.ts';
import { diesWithin } from '../../nesting/lifeSpan.ts';
import { ImposeStage } from '../imposeStage.ts';

const { engine } = vi.hoisted(() => ({ engine: { run: async (_request: never): Promise<unknown> => undefined } }));
vi.mock('../runImpose.ts', () => ({ runImpose: (request: never) => engine.run(request), imposeFont: () => 'font' }));
/** Another program has them open when they are read for the first time. */
const { held } = vi.hoisted(() => ({ held: new Set<string>() }));
vi.mock('node:fs/promises', async (original) => {
  const real = await original<typeof import('node:fs/promises')>();
  const readFile = async (path: string) => {
    if (held.delete(path)) throw Object.assign(new Error('resource busy'), { code: 'EBUSY' });
    return real.readFile(path);
  };
  return (await import('../../nesting/lifeSpan.ts')).filesWhileAlive({ ...real, readFile });
});

let stage: ImposeStage;
let root: string;
let output: string;
beforeEach(async () => {
  stage = new ImposeStage();
  engine.run = stage.engine as never;
  stage.answer = () => ({ detect: detected({ w: 210, h: 297 }), stats: { pages: 96 } as never });
  [root, output] = [join(stage.folder, 'watched'), join(stage.folder, 'output')];
  mkdirSync(root, { recursive: true });
  const { presets } = await stage.service.state();
  for (const preset of presets) {
    await stage.service.presets.save({ ...preset, output: { namePattern: '{name}_imposed', folder: output } });
  }
  await watch();
});

const watch = (changes = {}) => stage.service.auto.saveSettings({ watch: true, folder: root, ...changes });
const detected = (size: { w: number; h: number }) =>
  ({ base: { ...size, source: 'standard' }, groups: [], scan: false }) as never;

/** Two looks, as long as a file must stay unchanged. */
async function look(): Promise<string[]> {
  for (const _ of '12') await stage.service.auto.watcher.tick();
  await vi.waitFor(() => expect(filesWithoutJob()).toEqual([]));
  return stage.settled();
}

function filesWithoutJob(): string[] {
  const files = readdirSync(root).flatMap((kind) =>
    readdirSync(join(root, kind)).map((name) => join(root, kind, name)),
  );
  const isKnown = (path: string) => stage.service.jobs.list.some(({ auto }) => auto?.inputPath === path && !auto.moved);
  return files.filter((path) => /^[^~.].*\.pdf$/i.test(basename(path)) && statSync(path).size > 0 && !isKnown(path));
}

const inDone = (kind: string) => join(root, kind, '처리됨', localDay(new Date()));
const sidecarOf = (orderKey: string) =>
  JSON.stringify({ v: 1, product: 'A4', intakeRef: { orderKey }, content: { sha256: 'same', size: 1 } });

test('A clean book goes out by itself, and its file is put away with what lies beside it', async () => {
  expect(readdirSync(root).sort()).toEqual(['낱장', '무선', '스프링', '중철'].sort());
  for (const name of ['~$lock.pdf', '.hidden.pdf', 'note.txt', '처리됨/old.pdf']) stage.put(`watched/무선/${name}`);
  stage.put('watched/무선/empty.pdf', '');
  stage.put('watched/무선/Book.PDF');
  stage.put('watched/무선/Book.PDF.qk.json', sidecarOf('order'));
  stage.put('watched/낱장/flyer.pdf');

  expect(await look()).toEqual(['done', 'done']);
  expect(readdirSync(output).sort()).toEqual(['Book_imposed.pdf', 'flyer.pdf']);
  await vi.waitFor(() => expect(readdirSync(inDone('무선')).sort()).toEqual(['Book.PDF', 'Book.PDF.qk.json']));
  expect(readdirSync(inDone('낱장'))).toEqual(['flyer.pdf']);
  expect(stage.service.jobs.list.map(({ source }) => source).sort()).toEqual(['folder', 'intake']);

  // What is run again later waits for a person.
  await stage.service.rerun(stage.service.jobs.list.find(({ auto }) => !auto?.copy)!.id);
  expect(await stage.settled()).toContain('ready');
  expect(readdirSync(output)).toHaveLength(2);
  expect(stage.log.join()).not.toMatch(/Book|flyer|watched/);
});

test('A book that a person should see stays where it is until he has', async () => {
  const codes = () => stage.service.jobs.list[0]!.result!.warnings.map(({ code }) => code);
  stage.answer = () => ({ detect: detected({ w: 100, h: 100 }), stats: { pages: 96 } as never });
  stage.put('watched/무선/odd.pdf');
  expect([await look(), codes()]).toEqual([['review'], ['auto_no_preset']]);
  await stage.restart();
  expect(await look()).toHaveLength(1);

  // Somebody picks a preset: the question is answered.
  const [job] = stage.service.jobs.list;
  await stage.service.updateJob(job!.id, { presetId: stage.service.jobs.list[0]!.presetId });
  expect([await stage.settled(), codes()]).toEqual([['review'], ['preset_size_mismatch']]);
  expect(await stage.service.exports.exportJob(job!.id, { ack: true })).toMatchObject({ ok: true });
  expect(readdirSync(inDone('무선'))).toEqual(['odd.pdf']);
});

test('What a person wants comes before what goes by itself', async () => {
  const { presets } = await stage.service.state();
  const clean = stage.answer;
  let answerSize = () => {};
  stage.answer = (request) =>
    request.no_output ? new Promise((resolve) => (answerSize = () => resolve(clean(request)))) : clean(request);
  let letOut = () => {};
  const line = stage.service.exports.inLine('another', () => new Promise<void>((resolve) => (letOut = resolve)));
  const names = ['changed in its run', 'changed before', 'held', 'saved', 'left alone'];
  const jobs: ImposeJob[] = [];
  for (const name of names) {
    stage.put(`watched/무선/${name}.pdf`);
    for (const _ of '12') await stage.service.auto.watcher.tick();
    await vi.waitFor(() => expect(stage.service.jobs.list[0]?.fileName).toBe(`${name}.pdf`));
    jobs.push(stage.service.jobs.list[0]!);
  }
  const [running, waiting, held, saved] = jobs.map(({ id }) => id) as [string, string, string, string];

  const presetId = presets[1]!.id;
  for (const id of [running, waiting]) await stage.service.updateJob(id, { presetId });
  await vi.waitFor(() => {
    answerSize();
    expect(jobs.map(({ status }) => status)).toEqual(names.map(() => 'ready'));
  });
  await stage.service.hold(held);
  const savePath = join(stage.folder, 'saved.pdf');
  expect(await stage.service.exports.exportJob(saved, { mode: 'save', savePath })).toMatchObject({ ok: true });
  const sent = stage.service.exports.exportJob(jobs.at(-1)!.id); // It goes out by itself, but once.
  letOut();
  await line;
  expect(await sent).toEqual({ ok: true, path: join(output, 'left alone_imposed.pdf') });
  await stage.settled();
  expect(jobs.map(({ status }) => status)).toEqual(['ready', 'done', 'held', 'ready', 'done']);
  expect(readdirSync(output).sort()).toEqual(['changed before_imposed.pdf', 'left alone_imposed.pdf']);
  expect(jobs.map((job) => job.presetId === presetId)).toEqual([true, true, false, false, false]);
});

test('The same file is held in the same order only', async () => {
  for (const [name, order] of [
    ['1', 'A'],
    ['2', 'B'],
    ['3', 'A'],
  ] as const) {
    held.add(stage.put(`watched/무선/${name}.pdf.qk.json`, sidecarOf(order)));
    stage.put(`watched/무선/${name}.pdf`);
    await look();
  }
  expect(await stage.settled()).toEqual(['review', 'done', 'done']);
  expect(stage.service.jobs.list[0]!.result!.warnings).toMatchObject([
    { code: 'auto_duplicate', values: { name: '1.pdf' } },
  ]);
});

test('A corrected book goes out, and nobody takes the sheets of the earlier one for its own', async () => {
  /** As programs do that keep the time: only the content tells. */
  const correct = (name: string) => {
    const path = join(root, name);
    const { atime, mtime } = statSync(path);
    writeFileSync(`${path}.new`, readFileSync(path, 'utf8').replace('first', 'later'));
    utimesSync(`${path}.new`, atime, mtime);
    renameSync(`${path}.new`, path);
  };
  const sent = () => readdirSync(output).map((name) => readFileSync(join(output, name), 'utf8'));
  const settle = async () => {
    for (const _ of '1234') await stage.service.auto.watcher.tick();
    await vi.waitFor(() => expect(stage.service.jobs.list[0]?.status).toBe('done'));
    return stage.settled();
  };

  // While it is imposed, nobody knows of which one the sheets are.
  const clean = stage.answer;
  stage.answer = (request) => {
    if (!request.no_output) {
      stage.answer = clean;
      correct('무선/a.pdf');
    }
    return clean(request);
  };
  stage.put('watched/무선/a.pdf', 'first a');
  expect(await settle()).toEqual(['done']);
  expect(sent()).toEqual(['imposed later a']);

  // While it waits for a person, its sheets wait on.
  stage.answer = (request) => ({ ...clean(request), warnings: [{ code: 'outer_bleed_cut' }] });
  stage.put('watched/무선/b.pdf', 'first b');
  stage.put('watched/무선/b.pdf.qk.json', sidecarOf('order'));
  expect(await look()).toEqual(['review', 'done']);
  const [held] = stage.service.jobs.list;
  correct('무선/b.pdf');
  expect(await stage.service.exports.exportJob(held!.id, { ack: true })).toEqual({ ok: false, reason: 'needs_ack' });
  expect(held!.result!.warnings.at(-1)).toMatchObject({ code: 'auto_replaced', level: 'review' });
  stage.answer = clean;
  expect(await settle()).toEqual(['done', 'review', 'done']);
  expect(await stage.service.exports.exportJob(held!.id, { ack: true })).toMatchObject({ ok: true });
  expect(sent().sort()).toEqual(['imposed first b', 'imposed later a', 'imposed later b']);

  // Removed from the list, and damaged because it was copied half: neither takes the new file along.
  stage.answer = () => ({ stops: [{ code: 'open_failed', page: null, options: [], values: {} }] });
  for (const name of ['c', 'd']) stage.put(`watched/무선/${name}.pdf`, `first ${name}`);
  await vi.waitFor(async () => expect((await look()).slice(0, 2)).toEqual(['stopped', 'stopped']));
  stage.answer = clean;
  for (const name of ['c', 'd']) correct(`무선/${name}.pdf`);
  await stage.service.removeJob(stage.service.jobs.list[0]!.id);
  await vi.waitFor(async () => expect(await settle()).toEqual(Array(5).fill('done')));
  expect(sent()).toEqual(expect.arrayContaining(['imposed later c', 'imposed later d']));

  // A single sheet is read by nobody: a copy of it that pauses could go out as it is.
  stage.put('watched/낱장/e.pdf', '%PDF-1.7 half');
  expect((await look())[0]).toBe('review');
  expect(stage.service.jobs.list[0]!.result!.warnings).toMatchObject([{ values: { reason: 'unfinished' } }]);
  stage.put('watched/낱장/e.pdf', '%PDF-1.7 half and half %%EOF');
  await vi.waitFor(async () => expect(await settle()).toEqual(Array(6).fill('done'))); // The old job goes before the new one comes.
  expect(readFileSync(join(output, 'e.pdf'), 'utf8')).toContain('%%EOF');
});

test('Damaged settings are told of; books wait until somebody has confirmed the presets that took their place', async () => {
  const troubles: unknown[] = [];
  stage.service.mediator.addObserver('TroubleChanged', null, ({ trouble }) => void troubles.push(trouble?.kind));
  for (const name of ['impose_presets', 'impose_auto']) {
    writeFileSync(join(runtime().userDataDir, `settings/${name}.json`), '{"presets":[{"name":"Ours"');
  }
  await stage.restart();
  await watch();
  for (const name of ['a', 'b']) {
    stage.put(`watched/무선/${name}.pdf`);
    expect((await look())[0]).toBe('review');
    expect(stage.service.jobs.list[0]!.result!.warnings).toMatchObject([{ values: { reason: 'presets_renewed' } }]);
    await stage.restart();
  }
  expect(troubles).toEqual(['autoLinkUnreadable', undefined, 'presetsRenewed', 'presetsRenewed']);
  await stage.service.respondToTroubleChanged({ spot: 'impose_presets', trouble: null });
  stage.put('watched/무선/c.pdf');
  expect(await look()).toEqual(['done', 'review', 'review']);
});

test('Without its folder a share gives nothing away: nothing is made there, and no job is lost', async () => {
  await watch({ autoExport: false });
  stage.put('watched/무선/book.pdf');
  expect(await look()).toEqual(['ready']);
  const { id } = stage.service.jobs.list[0]!;
  renameSync(root, `${root} gone`);
  expect(await stage.service.removeJob(id)).toEqual({ ok: false });
  for (const _ of '12') await stage.service.auto.watcher.tick(); // The first may be the end of an earlier look.
  expect(await stage.service.auto.state()).toMatchObject({
    folder: { status: 'missing' },
    watcher: { status: 'missing' },
  });
  expect(existsSync(root)).toBe(false);

  // A book whose turn comes now waits until its share is back.
  await stage.service.rerun(id);
  await vi.waitFor(() => expect(stage.told.slice(-2)).toMatchObject([[{ status: 'running' }], [{ status: 'queued' }]]));
  renameSync(`${root} gone`, root);
  await stage.service.auto.watcher.tick();
  expect(await stage.settled()).toEqual(['ready']);
  expect(await stage.service.removeJob(id)).toEqual({ ok: true });
  expect(readdirSync(inDone('무선'))).toEqual(['book.pdf']);

  writeFileSync(join(root, '무선/next.pdf'), 'next');
  await stage.service.presets.save({
    ...(await stage.service.state()).presets[0]!,
    output: { namePattern: '{name}', folder: '//server/prints' },
  });
  await watch({ autoExport: true });
  expect(await look()).toEqual(['review']);
  expect(stage.service.jobs.list[0]!.result!.warnings).toMatchObject([{ values: { reason: 'folder_missing' } }]);
});

test('Wherever the application ends, each book goes out once', async () => {
  let died = true;
  for (let steps = 0; died; steps += 1) {
    const name = `book ${steps}.pdf`;
    stage.put(`watched/무선/${name}`);
    died = await diesWithin(steps, async () => {
      await look();
      await vi.waitFor(() => expect(existsSync(join(inDone('무선'), name))).toBe(true));
      await stage.settled();
    });
    await stage.restart();
    await look();
    await vi.waitFor(() => expect(existsSync(join(inDone('무선'), name)), `died after ${steps}`).toBe(true));
    await stage.settled();
    expect(readdirSync(output).filter((file) => file.startsWith(`book ${steps}_`))).toEqual([
      `book ${steps}_imposed.pdf`,
    ]);
    expect(readFileSync(join(output, `book ${steps}_imposed.pdf`), 'utf8')).toContain('imposed');
  }
});
