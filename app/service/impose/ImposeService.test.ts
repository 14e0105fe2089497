import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test, vi } from 'vitest';
import { runtime } from '../../node/runtime.ts';
import { ImposeStage } from './imposeStage.ts';

const { engine } = vi.hoisted(() => ({ engine: { run: async (_request: never): Promise<unknown> => undefined } }));
vi.mock('./runImpose.ts', () => ({ runImpose: (request: never) => engine.run(request), imposeFont: () => 'font' }));

let stage: ImposeStage;
let ownFolder: string;
beforeEach(() => {
  stage = new ImposeStage();
  ownFolder = join(runtime().userDataDir, 'impose');
  engine.run = stage.engine as never;
});

/** Finished books, but for those of other presets. */
async function sendInto(folder: string): Promise<void> {
  const { presets } = await stage.service.state();
  await stage.service.presets.save({ ...presets[0]!, output: { namePattern: '{name}_imposed', folder } });
}

const review = { code: 'outer_bleed_cut' };
const sizeQuestion = { code: 'size_mismatch', needs_choice: true, values: {} };

test('Books are imposed one at a time in the order they came, and none is lost for being many', async () => {
  let [atOnce, most] = [0, 0];
  stage.answer = async () => {
    most = Math.max(most, ++atOnce);
    await new Promise((resolve) => setTimeout(resolve, 1));
    atOnce -= 1;
    return {};
  };
  const names = Array.from({ length: 52 }, (_, at) => `book ${at}.pdf`);
  await stage.add(...names);
  expect(await stage.settled()).toEqual(names.map(() => 'ready'));
  expect(most).toBe(1);
  expect(stage.requests.map(({ file_label }) => `${file_label}.pdf`)).toEqual(names);

  // Only what has been sent makes room for others.
  const [newest, sent, oldest] = [0, 50, 51].map((at) => stage.service.jobs.list[at]!.id);
  for (const id of [newest!, sent!]) await stage.service.exports.exportJob(id);
  await stage.add('one more.pdf');
  await stage.settled();
  expect([newest, sent, oldest].map((id) => stage.service.jobs.find(id!)?.status)).toEqual([
    'done',
    undefined,
    'ready',
  ]);
  expect(readdirSync(join(ownFolder, 'jobs'))).toHaveLength(52);
  expect(stage.log.join()).not.toContain('book');
});

test('What an engine run leaves decides what the job is', async () => {
  const stop = { code: 'sheet_too_small', page: null, options: [], values: {} };
  const outcomes = new Map<string, [answer: object, status: string, error?: string]>([
    ['good.pdf', [{ warnings: [{ code: 'marks_no_room' }] }, 'ready']],
    ['review.pdf', [{ warnings: [review] }, 'review']],
    ['stopped.pdf', [{ stops: [stop] }, 'stopped']],
    ['failed.pdf', [{ ok: false, error: 'timeout' }, 'failed', 'timeout']],
  ]);
  stage.answer = ({ input }) => outcomes.get(input!.slice(stage.folder.length + 1))![0];
  const ids = await stage.add(...outcomes.keys());
  const gone = await stage.service.addJobs([{ srcPath: '/gone/book.pdf', source: 'manual', intakeRef: null }]);
  await stage.settled();

  for (const [at, [, status, error = null]] of [...outcomes.values()].entries()) {
    expect(stage.service.jobs.find(ids[at]!)).toMatchObject({ status, error });
  }
  expect(gone[0]).toMatchObject({
    status: 'stopped',
    result: { output: null, stops: [{ values: { reason: 'missing' } }] },
  });

  // An earlier output must not pass for what the book looks like now.
  const [good] = ids as [string];
  const folder = stage.service.jobs.folderOf(good);
  stage.answer = () => ({ stops: [stop] });
  await stage.service.rerun(good);
  await stage.settled();
  expect(readdirSync(folder)).toEqual(['layout.json']);

  stage.answer = () => ({});
  mkdirSync(join(folder, 'output.pdf/somebody keeps it'), { recursive: true });
  await stage.service.rerun(good);
  await stage.settled();
  expect(stage.service.jobs.find(good)).toMatchObject({ status: 'failed', error: 'engine', result: null });
});

test('Changes during a run count in one more run, and a choice of size ends with the cells it was made for', async () => {
  let goOn = () => {};
  stage.answer = () => new Promise((resolve) => (goOn = () => resolve({})));
  const [id] = (await stage.add('book.pdf')) as [string];
  await vi.waitFor(() => expect(stage.requests).toHaveLength(1));
  await stage.service.updateJob(id, { overrides: { sizeChoice: 'fit', annots: 'drop', unknown: 1 } as object });
  await stage.service.updateJob(id, { choices: { 3: 'skip', x: 'skip', 4: 5 as never } });
  expect(await stage.service.removeJob(id)).toEqual({ ok: false });
  stage.answer = () => ({});
  goOn();
  await vi.waitFor(() => expect(stage.requests).toHaveLength(2));
  await stage.settled();
  expect(stage.requests).toHaveLength(2);
  expect(stage.requests[1]).toMatchObject({ choices: { 3: 'skip' }, preset: { size_choice: 'fit', annots: 'drop' } });
  // An export that waits for the change must not get the result without it.
  const told = stage.told.map(([job]) => job!.status);
  expect(told.filter((status, at) => status !== told[at - 1])).toEqual([
    ...['queued', 'running'],
    ...['queued', 'running', 'ready'],
  ]);

  await stage.service.updateJob(id, { overrides: { trim: { w: 100 } } });
  expect(stage.service.jobs.find(id)!.overrides).toEqual({ annots: 'drop', trim: { w: 100 } });
  await stage.service.updateJob(id, { overrides: { annots: null, sizeChoice: 'huge' as never } });
  expect(stage.service.jobs.find(id)!.overrides).toEqual({ trim: { w: 100 } });
  expect(await stage.service.updateJob('gone', {})).toEqual({ ok: false, reason: 'not_found' });
  await stage.settled(); // Its last run would ask the next test's engine.
});

test('A book that is changed while it goes out is imposed anew', async () => {
  await sendInto(join(stage.folder, 'output'));
  const [book, other] = (await stage.add('book.pdf', 'other.pdf')) as [string, string];
  await stage.settled();
  let goOn = () => {};
  stage.answer = () => new Promise((resolve) => (goOn = () => resolve({})));
  await stage.service.rerun(other);
  const sent = stage.service.exports.exportJob(book);
  await vi.waitFor(() => expect(stage.service.jobs.find(book)!.sendingTo).toBeDefined(), { interval: 1 });
  await stage.service.updateJob(book, { overrides: { rotate1: false } });
  expect(await sent).toMatchObject({ ok: true });
  expect(await stage.service.exports.exportJob(book)).toEqual({ ok: false, reason: 'no_output' });
  stage.answer = () => ({});
  goOn();
  await stage.settled();
  expect(stage.requests.at(-1)).toMatchObject({ file_label: 'book', preset: { rotate1: false } });
  expect(stage.service.jobs.find(book)).toMatchObject({ status: 'ready', exported: null });
});

test('A book that is changed while it goes out, with none before it in line, is not taken for done', async () => {
  await sendInto(join(stage.folder, 'output'));
  const [book] = (await stage.add('book.pdf')) as [string];
  await stage.settled();
  const { jobs, exports } = stage.service;
  vi.spyOn(jobs, 'touch').mockImplementationOnce(async (job) => {
    expect(job.sendingTo).toBeDefined();
    stage.told.length = 0;
    await stage.service.updateJob(book, { overrides: { rotate1: false } });
  });
  expect(await exports.exportJob(book)).toMatchObject({ ok: true });
  await stage.settled();
  expect(stage.told.map(([job]) => job!.status)).not.toContain('done');
  expect(jobs.find(book)).toMatchObject({ status: 'ready', exported: null });
});

test('A book goes out when somebody has seen its warnings, under a name that was free', async () => {
  const output = join(stage.folder, 'new', 'output');
  await sendInto(output);
  const [id] = (await stage.add('Book.pdf')) as [string];
  const exported = (options = {}) => stage.service.exports.exportJob(id, options);

  stage.answer = () => ({ warnings: [review, sizeQuestion] });
  await stage.service.rerun(id);
  await stage.settled();
  expect([await stage.service.ack(id), await exported({ ack: true })]).toEqual([
    { ok: false, reason: 'needs_choice' },
    { ok: false, reason: 'needs_choice' },
  ]);
  stage.answer = () => ({ warnings: [review, { ...sizeQuestion, values: { choice: 'fit' } }] });
  await stage.service.updateJob(id, { overrides: { sizeChoice: 'fit' } });
  await stage.settled();
  expect(await exported()).toEqual({ ok: false, reason: 'needs_ack' });
  const both = await Promise.all([exported({ ack: true }), exported()]);
  expect(both).toEqual(
    ['Book_imposed.pdf', 'Book_imposed (1).pdf'].map((name) => ({ ok: true, path: join(output, name) })),
  );
  expect(stage.service.jobs.find(id)).toMatchObject({ status: 'done', exported: { mode: 'folder' } });
  expect(readdirSync(output)).toHaveLength(2);

  const chosen = stage.put('chosen.pdf', 'old');
  await stage.service.rerun(id);
  await stage.settled();
  expect(await exported({ mode: 'save', savePath: chosen, ack: true })).toEqual({ ok: true, path: chosen });
  expect(readFileSync(chosen, 'utf8')).toContain('imposed');
  expect(stage.service.jobs.find(id)?.status).toBe('ready');

  await sendInto(String.raw`\\server\prints`);
  expect(await exported()).toEqual({ ok: false, reason: 'folder_missing' });
  expect(await exported({ mode: 'save' })).toEqual({ ok: false, reason: 'no_path' });
});

test('A book whose preset was deleted goes on with another one, and to its folder', async () => {
  const [id] = (await stage.add('book.pdf')) as [string];
  await stage.settled();
  const { presets, defaultId } = await stage.service.state();
  await stage.service.presets.delete(defaultId);
  expect(await stage.service.exports.exportJob(id)).toEqual({ ok: false, reason: 'no_folder' });
  await stage.service.rerun(id);
  await stage.settled();
  expect(stage.service.jobs.find(id)).toMatchObject({ presetName: presets[1]!.name });
  expect(await stage.service.exports.exportJob(id)).toMatchObject({ ok: true });
});

test('After a restart everything goes on, and what could not be read is not lost', async () => {
  stage.answer = () => new Promise(() => {});
  await stage.add('1.pdf', '2.pdf');
  await vi.waitFor(() => expect(stage.requests).toHaveLength(1));
  stage.answer = () => ({});
  await stage.restart();
  expect(await stage.settled()).toEqual(['ready', 'ready']);

  const { presets } = await stage.service.state();
  await stage.service.presets.save({ ...presets[0]!, name: 'Our own' });
  const list = join(ownFolder, 'jobs.json');
  const settings = join(runtime().userDataDir, 'settings');
  const stored = join(settings, 'impose_presets.json');
  const text = readFileSync(stored, 'utf8');
  writeFileSync(list, '{"jobs":[{');
  writeFileSync(join(settings, 'impose_auto.json'), '{"watch":tr');
  rmSync(stored);
  mkdirSync(stored); // It is there, and nobody can read it.
  await stage.restart();
  await expect(stage.service.state()).rejects.toThrow();
  rmSync(stored, { recursive: true });
  writeFileSync(stored, text);
  expect(await stage.service.state()).toMatchObject({ jobs: [], presets: [{ name: 'Our own' }, {}, {}, {}] });
  expect(readdirSync(ownFolder).filter((name) => name.startsWith('jobs.json.unreadable'))).toHaveLength(1);
  expect(existsSync(list)).toBe(false);
  expect(readdirSync(join(ownFolder, 'jobs'))).toEqual([]); // Nobody would ever delete them.
  expect((await stage.service.auto.state()).settings.watch).toBe(false);
});

test('Presets are kept as the shop makes them, and one is always left', async () => {
  const { presets, defaultId } = await stage.service.state();
  expect(presets.map(({ id }) => id)[0]).toBe(defaultId);
  const store = stage.service.presets;
  expect(await store.duplicate(defaultId)).toMatchObject({ ok: true, preset: { name: `${presets[0]!.name} (2)` } });
  expect(await store.duplicate('gone')).toEqual({ ok: false, errors: [{ code: 'notFound' }] });
  expect(await store.save({ ...presets[0]!, name: '' })).toEqual({
    ok: false,
    errors: [{ field: 'name', code: 'nameRequired' }],
  });
  expect(await store.delete(defaultId)).toMatchObject({ ok: true, defaultId: presets[1]!.id });
  const left = (await stage.service.state()).presets;
  expect(left).toHaveLength(4);
  expect(left.at(-1)).not.toHaveProperty('builtin');
  for (const { id } of left.slice(1)) await store.delete(id);
  expect(await store.delete(left[0]!.id)).toEqual({ ok: false, errors: [{ code: 'lastPreset' }] });

  const copied = { id: 'a', name: 'A' };
  const record = { presets: [null, copied, 7, { ...copied, name: 'B', sheet: [] }, {}], defaultId: 'gone' };
  await stage.settings.saveSettings('impose_presets', record as never);
  await stage.restart();
  const read = await stage.service.state();
  expect(read.presets.map(({ name, sheet }) => [name, sheet.w])).toEqual([
    ['A', 430],
    ['B', 430],
  ]);
  expect(read.defaultId).toBe('a');
  expect(await stage.service.presets.delete('a')).toMatchObject({ ok: true, presets: [{ name: 'B' }] });
});
