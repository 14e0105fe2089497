import { readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { rename } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { beforeEach, describe, expect, test, vi } from 'vitest';
import { intakeFolderRef } from '../../../shared/intake/orderInfo.ts';
import type { IntakeFileRef, OriginalsPolicy } from '../../../shared/intake/receivedFile.ts';
import { intakeStage } from '../intakeStage.ts';
import { readFolderLines } from '../records/folderLines.ts';
import { INSPECT_REPORT_NAME } from '../report/inspectReport.ts';
import { openRetention } from './IntakeRetention.ts';
import { type FileToPlace, Originals } from './Originals.ts';
import type { TemporaryHolding } from './TemporaryHolding.ts';

vi.mock('node:fs/promises', async (original) => {
  const real = await original<typeof import('node:fs/promises')>();
  return { ...real, rename: vi.fn(real.rename) };
});

let stage: ReturnType<typeof intakeStage>;
let originals: Originals;
let customer: string;

beforeEach(() => {
  stage = intakeStage();
  originals = new Originals(stage.core, openRetention(stage.core));
  customer = join(stage.base, 'Kim');
});

/** A file in the customer's folder, as the download has left it. */
function received(name: string): { filePath: string; targetDir: string; ref: IntakeFileRef } {
  stage.put({ [`Kim/${name}`]: name });
  const intake = intakeFolderRef('', '2026-11-05 05:30:00', null, 'S1');
  const about = { file: name, folder: customer, path: join(customer, name), intake, contentCode: null };
  const fileKey = stage.core.jobs.add('download', about);
  stage.core.jobs.finish(fileKey, 'done');
  return { filePath: about.path, targetDir: customer, ref: { ...about, fileKey, origName: name } };
}

const policy = (mode: OriginalsPolicy['mode'], retention = true): OriginalsPolicy => ({
  mode,
  retention,
  retentionDays: 7,
  downgraded: false,
  baseDir: stage.base,
  unzip: true,
});

const place = (name: string, file: Partial<FileToPlace>) =>
  originals.placeAndApply({ ...received(name), policy: policy('separate'), type: 'pdf', ...file });

/** Everything in the customer's folder but the report, subfolders with their files. */
const content = () =>
  (readdirSync(customer, { recursive: true }) as string[])
    .filter((path) => path !== INSPECT_REPORT_NAME)
    .map((path) => path.replaceAll('\\', '/'))
    .sort();

test('files go where the shop wants them, and their jobs know', async () => {
  stage.put({ 'Kim/originals/a.pdf': 'an earlier one' });
  const moved = await place('a.pdf', { fixedNow: true, finalName: 'a_보정.pdf' });
  expect(moved).toMatchObject({ ok: true, folderName: 'originals', path: join(customer, 'originals', 'a (1).pdf') });
  expect(stage.core.jobs.snapshot().jobs[0]).toMatchObject({
    path: moved.path,
    summary: { placement: { mode: 'separate', action: 'move_to_originals', ok: true, folderName: 'originals' } },
  });

  await place('b.pdf', {});
  await place('c.pdf', { damaged: true });
  expect((await readFolderLines(customer)).substitutes).toEqual(['a_보정.pdf']);
  expect(content()).toEqual([
    'b.pdf',
    'originals',
    'originals/a (1).pdf',
    'originals/a.pdf',
    'originals/b.pdf',
    '위험',
    '위험/c.pdf',
  ]);
});

test('a file that is only received is copied, and the report names it when that fails', async () => {
  const [fine, gone] = [received('a.txt'), received('b.txt')];
  rmSync(gone.filePath);
  for (const file of [gone, fine]) await originals.placeOther({ ...file, policy: policy('separate') });
  expect(content()).toEqual(['a.txt', '원본', '원본/a.txt']);
  expect((await readFolderLines(customer)).files).toEqual({
    'b.txt': expect.objectContaining({
      force: true,
      lines: ['[참고] b.txt', "  - '원본' 폴더에 복사하지 못함(missing) — 수취인 폴더에 그대로 있음"],
    }),
  });
});

test('a file whose share is away is copied when that is back', async () => {
  const file = received('a.txt');
  renameSync(stage.base, `${stage.base} away`);
  const copied = originals.placeOther({ ...file, policy: policy('separate') });
  await vi.waitFor(() => expect(stage.log.join()).toContain('저장 폴더'));
  renameSync(`${stage.base} away`, stage.base);
  await copied;
  expect(content()).toEqual(['a.txt', '원본', '원본/a.txt']);
});

test('nothing is touched when everything is to stay', async () => {
  const kept = await place('a.pdf', { policy: policy('keep'), damaged: true });
  expect(kept).toMatchObject({ mode: 'keep', action: 'stay', ok: true });
  expect(stage.core.jobs.snapshot().jobs[0]?.summary).toBeNull();
  expect(content()).toEqual(['a.pdf']);
});

test('without a place to hold them, originals stay where they are', async () => {
  stage.put({ _원본보관: 'no folder' });
  for (const retention of [true, false]) {
    expect(await place('a.pdf', { policy: policy('discard', retention), fixedNow: true })).toMatchObject({
      ok: false,
      code: 'error',
      path: join(customer, 'a.pdf'),
    });
  }
  expect(content()).toEqual(['a.pdf']);
});

test('a file that is open elsewhere is tried again, and holds up no other', async () => {
  const real = vi.mocked(rename).getMockImplementation()!;
  vi.mocked(rename).mockImplementation(async (from, to) => {
    if (!String(from).endsWith('a.pdf')) return real(from, to);
    vi.mocked(rename).mockImplementation(real);
    throw Object.assign(new Error('open'), { code: 'EBUSY' });
  });
  const done: string[] = [];
  await Promise.all([
    place('a.pdf', { fixedNow: true }).then(({ ok }) => done.push(`a ${ok}`)),
    place('b.pdf', { fixedNow: true }).then(({ ok }) => done.push(`b ${ok}`)),
  ]);
  expect(done).toEqual(['b true', 'a true']);
});

test('a file that has gone leaves no empty folder behind', async () => {
  for (const damaged of [true, false]) {
    const file = received('a.pdf');
    rmSync(file.filePath);
    const gone = await originals.placeAndApply({ ...file, policy: policy('separate'), type: 'pdf', damaged });
    expect(gone).toMatchObject({ ok: false, code: 'missing', path: file.filePath });
  }
  expect(content()).toEqual([]);
});

describe('an original that is to be deleted', () => {
  const holding: TemporaryHolding = {
    stash: async ({ baseDir, src }) => {
      const path = join(baseDir, `held ${basename(src)}`);
      renameSync(src, path);
      return { ok: true, path, keepUntil: null, holdUntil: '2026-11-12' };
    },
    discard: async (path) => {
      rmSync(path);
      return { ok: true };
    },
  };

  /** The file as it is when everything else has been done to it. */
  async function held() {
    originals = new Originals(stage.core, holding);
    const file = received('a.pdf');
    const recordPath = join(stage.base, 'a.json');
    const placement = await originals.placeAndApply({
      ...file,
      policy: policy('discard', false),
      type: 'pdf',
      fixedNow: true,
    });
    expect(placement).toMatchObject({ action: 'discard', pendingDiscard: true, holdUntil: '2026-11-12' });
    stage.put({ 'Kim/a_보정.pdf': 'fixed', 'a.json': JSON.stringify({ local: { placement } }) });
    return {
      placement,
      recordPath,
      resultKey: 'S1',
      fileName: 'a.pdf',
      finalPath: join(customer, 'a_보정.pdf'),
      ref: file.ref,
    };
  }

  test('goes when its copy and all records are safe', async () => {
    const file = await held();
    expect(await originals.finishDiscard(file)).toMatchObject({ ok: true, deleted: true });
    expect(readdirSync(stage.base).sort()).toEqual(['Kim', 'a.json']);
    const { local } = JSON.parse(readFileSync(file.recordPath, 'utf8'));
    expect(local).toMatchObject({ file_path: null, placement: { path: null, deleted: true } });
    expect(stage.core.jobs.snapshot().jobs[0]?.summary).toMatchObject({ placement: { deleted: true } });
  });

  test.each<[string, string, (file: Awaited<ReturnType<typeof held>>) => unknown]>([
    ['its copy is empty', 'final_empty', ({ finalPath }) => writeFileSync(finalPath, '')],
    ['its copy is gone', 'final_missing', ({ finalPath }) => rmSync(finalPath)],
    [
      'its inspection record names another place',
      'record',
      ({ recordPath }) => writeFileSync(recordPath, '{"local":{}}'),
    ],
    [
      'the results name another place',
      'result_store',
      ({ ref }) => stage.core.jobs.update(ref.fileKey, { path: '/a.pdf' }),
    ],
  ])('stays when %s', async (_, code, spoil) => {
    const file = await held();
    spoil(file);
    const kept = await originals.finishDiscard(file);
    expect(kept).toMatchObject({ held: true, code });
    expect(kept).not.toHaveProperty('pendingDiscard');
    expect(readFileSync(kept.path, 'utf8')).toBe('a.pdf');
  });
});

test('a shop without a save folder hears once that nothing is deleted', async () => {
  await stage.set({ savePath: '', originalsMode: 'discard' });
  for (let file = 0; file < 3; file += 1) expect((await originals.policy('/hot')).mode).toBe('keep');
  expect(stage.notices).toEqual([{ code: 'discard_needs_save_path' }]);
});
