import { existsSync, mkdtempSync, readdirSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { beforeEach, expect, test, vi } from 'vitest';
import { makePdf } from '../../../../engine/testing/makePdf.ts';
import { runtime, setRuntime } from '../../../node/runtime.ts';
import { intakeFolderRef } from '../../../shared/intake/orderInfo.ts';
import { isUnderWay } from '../../../shared/intake/outcomes.ts';
import type { OriginalsPolicy } from '../../../shared/intake/receivedFile.ts';
import { IntakeCore } from '../IntakeCore.ts';
import { intakeStage } from '../intakeStage.ts';
import { changeFolderLines, readFolderLines } from '../records/folderLines.ts';
import { runPythonConvert } from '../runPythonConvert.ts';
import { CoverSheets } from './CoverSheets.ts';

vi.mock('../runPythonConvert.ts', async (original) => {
  const { runPythonConvert } = await original<typeof import('../runPythonConvert.ts')>();
  return { runPythonConvert: vi.fn(runPythonConvert) };
});

type Run = { inputs: string[]; output: string; title: string };

/** Plays the engine: what it answers to each run, while it has the folder's files before it. */
function engineAnswers(answer: (run: Run) => object): void {
  vi.mocked(runPythonConvert).mockImplementation(async (payload) => answer(payload as unknown as Run) as never);
}

function draw({ output }: Run) {
  writeFileSync(output, '');
  return { ok: true };
}

const testFolder = runtime().userDataDir;
let stage: ReturnType<typeof intakeStage>;
let sheets: CoverSheets;

beforeEach(async () => {
  // What an earlier test still writes stays in its own.
  setRuntime({ ...runtime(), userDataDir: mkdtempSync(join(testFolder, 'stage-')) });
  stage = intakeStage();
  await stage.set({ doubira: true });
  sheets = new CoverSheets(stage.core);
  vi.mocked(runPythonConvert).mockReset();
});

function ask(customer: string, fileKey = `key ${customer}`): Promise<void> {
  const folder = join(stage.base, customer);
  const intake = intakeFolderRef('', '2026-11-05 05:30:00', null, customer);
  const ref = { fileKey, file: 'a.pdf', folder, intake, contentCode: customer, origName: 'a.pdf' };
  const policy = { baseDir: stage.base } as OriginalsPolicy;
  return sheets.request({ targetDir: folder, id: null, order: {}, clientLabel: customer, ref, policy });
}

const jobs = () => stage.core.jobs.snapshot().jobs;

/** Every request has been answered: none waits for its folder to settle, and none is worked on. */
async function allMade(): Promise<void> {
  await vi.waitFor(() => expect(jobs().filter(({ state }) => isUnderWay(state))).toEqual([]));
}

const runs = () =>
  vi.mocked(runPythonConvert).mock.calls.map(([payload]) => {
    const { inputs, output } = payload as unknown as Run;
    return `${basename(dirname(output))}: ${inputs.map((path) => basename(path)).join(', ')}`;
  });

test('each folder gets one sheet, sized by what the customer sent', async () => {
  stage.put({
    'Kim/b.pdf': '',
    'Kim/a.ai': '',
    'Kim/a_보정.pdf': '',
    'Kim/gone_보정.pdf': '',
    'Kim/unknown_보정.pdf': '',
    'Kim/c.txt': '',
    'Kim/원본/gone.pdf': '',
    'Kim/Problem/bad.pdf': '',
    'Lee/a.pdf': '',
    'Lee/도비라_Lee-1234.pdf': '',
    'Park/a.pdf': '',
    'Park/a_도비라 (1).pdf': '',
    'Choi/a.txt': '',
  });
  const kim = join(stage.base, 'Kim');
  const a5: [number, number] = [419.53, 595.28];
  for (const name of ['b.pdf', 'gone_보정.pdf']) makePdf(join(kim, name), { size: a5 }, { size: a5 });
  await changeFolderLines(stage.core, kim, (lines) => {
    lines.substitutes = ['gone_보정.pdf', 'a_보정.pdf'];
    return true;
  });
  for (const customer of ['Kim', 'Kim', 'Lee', 'Park', 'Choi', 'Kim']) await ask(customer);
  await allMade();

  expect(runs()).toEqual(['Kim: a.ai, b.pdf, gone_보정.pdf, bad.pdf']);
  expect(jobs()).toMatchObject([
    { kind: 'doubira', state: 'done', fileKey: 'key Kim', summary: { output: '도비라_Kim.pdf', size: '148×210mm' } },
  ]);
  expect(readdirSync(kim)).toContain('도비라_Kim.pdf');
  expect((await readFolderLines(kim)).notes).toEqual(['도비라 판형: 148×210mm (최다 4쪽) · 읽지 못한 파일 2개']);
});

test('a sheet waits for the last file of its folder, also when nobody asks again', async () => {
  engineAnswers(draw);
  stage.put({ 'Kim/a.pdf': '' });
  const last = stage.core.jobs.add('download', { folder: join(stage.base, 'Kim') });
  await ask('Kim');
  await vi.waitFor(() => expect(jobs()).toHaveLength(1));
  expect(runs()).toEqual([]);

  stage.put({ 'Kim/b.pdf': '' });
  stage.core.jobs.drop(last);
  await vi.waitFor(() => expect(runs()).toEqual(['Kim: a.pdf, b.pdf']));
});

test('no sheet and no job while sheets are switched off', async () => {
  stage.put({ 'Kim/a.pdf': '', 'Lee/a.pdf': '' });
  await stage.set({ doubira: false });
  await ask('Kim');
  expect(jobs()).toEqual([]);
  await stage.set({ doubira: true });
  await ask('Lee');
  await stage.set({ doubira: false });
  await allMade();
  expect(jobs()).toEqual([]);
  expect(runs()).toEqual([]);
});

test('a file that is put aside while the engine reads still counts, and a failure is told', async () => {
  stage.put({ 'Kim/a.pdf': '', 'Kim/위험/old.pdf': '', 'Lee/a.pdf': '', 'Park/a.pdf': '' });
  const inFolder = (name: string) => join(stage.base, name);
  engineAnswers((run) => {
    const customer = basename(dirname(run.output));
    if (customer === 'Park') return { ok: false, error: 'no font' };
    if (run.inputs.includes(inFolder('Kim/위험/a.pdf'))) return draw(run);
    if (customer === 'Lee') {
      rmSync(inFolder('Lee/a.pdf')); // The user took it away.
      return { ok: false, error: 'nothing to read' };
    }
    renameSync(inFolder('Kim/a.pdf'), inFolder('Kim/위험/a.pdf'));
    return { ...draw(run), size_source: { unreadable: 1 } };
  });
  for (const customer of ['Kim', 'Lee', 'Park']) await ask(customer);
  await allMade();

  expect(runs()).toEqual(['Kim: a.pdf, old.pdf', 'Kim: a.pdf, old.pdf', 'Lee: a.pdf', 'Park: a.pdf']);
  expect(jobs().map(({ state, summary }) => [state, summary?.reason])).toEqual([
    ['done', undefined],
    ['failed', 'nothing to read'],
    ['failed', 'no font'],
  ]);
  expect(readdirSync(inFolder('Kim'))).toContain('도비라_Kim.pdf');
});

test('a sheet that waited when the application ended is made after the next start, and stands with its file', async () => {
  engineAnswers(draw);
  const folder = join(stage.base, 'Han');
  stage.put({ 'Han/a_1p.pdf': '' });
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const intake = intakeFolderRef('', '', null, 'Han');
  const file = stage.core.jobs.add('download', { file: 'a_1p.pdf', folder, intake, contentCode: 'Han' });
  stage.core.jobs.finish(file, 'done');
  await ask('Han', file);
  await stage.core.results.save('Han');
  vi.useRealTimers(); // What it was waiting for never comes.

  const next = new IntakeCore({ serviceMediator: stage.bus, logger: console });
  await new CoverSheets(next).goOn();
  await vi.waitFor(() => expect(runs()).toEqual(['Han: a_1p.pdf']));
  await vi.waitFor(async () => {
    const { files } = (await next.results.load('Han'))!;
    expect(Object.keys(files)).toEqual(['a_1p.pdf']);
    expect(files['a_1p.pdf']?.jobs).toMatchObject({ download: { state: 'done' }, doubira: { state: 'done' } });
  });
  await vi.waitFor(() => expect(existsSync(join(runtime().userDataDir, 'intake-cover-sheets.json'))).toBe(false));
});

test('a sheet for which the disk has no room is made when there is some again', async () => {
  stage.put({ 'Kim/a.pdf': '', 'Lee/a.pdf': '' });
  engineAnswers(({ title }) => ({ ok: false, error: title === 'Kim' ? 'ENOSPC: no space left on device' : 'no font' }));
  for (const customer of ['Kim', 'Lee']) await ask(customer);
  await allMade();
  expect(jobs().map(({ state }) => state)).toEqual(['failed', 'failed']);

  engineAnswers(draw);
  await sheets.goOn();
  await vi.waitFor(() => expect(jobs().map(({ state }) => state)).toEqual(['failed', 'failed', 'done']));
  await sheets.goOn();
  expect(runs()).toEqual(['Kim: a.pdf', 'Lee: a.pdf', 'Kim: a.pdf']);
});

test('a sheet whose share is away is made when that is back', async () => {
  stage.put({ 'Kim/a.pdf': '' });
  engineAnswers(draw);
  await ask('Kim');
  renameSync(stage.base, `${stage.base} away`);
  await vi.waitFor(() => expect(stage.core.jobs.busy).toBe(false));
  expect(jobs()).toMatchObject([{ kind: 'doubira', state: 'queued' }]);
  renameSync(`${stage.base} away`, stage.base);
  await allMade();
  expect(runs()).toEqual(['Kim: a.pdf']);
  expect(jobs()).toMatchObject([{ kind: 'doubira', state: 'done' }]);
});
