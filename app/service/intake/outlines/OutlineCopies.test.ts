import { mkdirSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { koreanPdf } from '../../../../engine/testing/koreanPdf.ts';
import { SmallPdf } from '../../../../engine/testing/SmallPdf.ts';
import { runtime, setRuntime } from '../../../node/runtime.ts';
import { intakeFolderRef } from '../../../shared/intake/orderInfo.ts';
import type { OutlineStatus } from '../../../shared/intake/outlineCopies.ts';
import type { OriginalsPolicy } from '../../../shared/intake/receivedFile.ts';
import { serviceRegistry } from '../../base/ServiceRegistry.ts';
import { intakeStage } from '../intakeStage.ts';
import { readFolderLines, updateIntakeInspectReport } from '../records/folderLines.ts';
import { intakeRecordPath, saveIntakeInspectRecord } from '../records/inspectRecord.ts';
import { OutlineCopies } from './OutlineCopies.ts';

const testFolder = runtime().userDataDir;
let stage: ReturnType<typeof intakeStage>;
let outlines: OutlineCopies;
let folder: string;
let sent: string[];
let statuses: OutlineStatus[];

beforeEach(async () => {
  // What an earlier test still writes stays in its own.
  setRuntime({ ...runtime(), userDataDir: mkdtempSync(join(testFolder, 'stage-')) });
  stage = intakeStage();
  await stage.set({ outlineCopy: true });
  sent = [];
  statuses = [];
  stage.bus.addObserver('IntakeOutlineStatus', null, (status) => void statuses.push(status));
  outlines = new OutlineCopies(stage.core, (recordPath) => void sent.push(recordPath));
  await outlines.start();
  onTestFinished(() => outlines.stop());
  folder = join(stage.base, 'Kim');
  mkdirSync(folder);
});

/** A file with which everything else has been done. */
async function inspected(file: string) {
  const intake = { ...intakeFolderRef('Kim', '', null, 'S1'), order_product_option: '' };
  const fileKey = stage.core.jobs.add('download', { file, folder, path: join(folder, file), intake });
  stage.core.jobs.finish(fileKey, 'done');
  const at = new Date();
  const recordPath = intakeRecordPath(file, '', at);
  const about = { pdfPath: join(folder, file), fileName: file, targetDir: folder, contentCode: file, submitId: 'S1' };
  await saveIntakeInspectRecord(stage.core, {
    ...{ ...about, isOrder: true, productLabel: '', result: { ok: true }, at, recordPath },
  });
  await updateIntakeInspectReport(stage.core, folder, file, { level: 'caution', lines: [file], detail: [] });
  const ref = { file, folder, intake, contentCode: file, origName: file, fileKey };
  const order = { ref, targetDir: folder, policy: { baseDir: stage.base } as OriginalsPolicy };
  const inspection = { recordPath, inspectedAt: at.toISOString() };
  const toOutline = { src: join(folder, file), pages: 1, substitute: false, inspection };
  return { order: order, toOutline, recordPath };
}

const outlineOf = async (file: string) => (await stage.core.results.load('S1'))?.files[file]?.jobs.outline;

test('a copy is told of wherever its file is, and takes the place of one that had pages with text', async () => {
  writeFileSync(join(folder, 'a.pdf'), koreanPdf('한글 스티커'));
  const { order, toOutline, recordPath } = await inspected('a.pdf');
  const old = join(folder, 'a_아웃라인_일부.pdf');
  writeFileSync(old, 'old');
  await stage.core.results.patchJob('S1', 'a.pdf', 'outline', { summary: { path: old, sizeOut: 3 } });

  await outlines.queue(order, toOutline);
  await vi.waitFor(() => expect(sent).toEqual([recordPath]));
  const path = join(folder, 'a_아웃라인.pdf');
  expect(await outlineOf('a.pdf')).toMatchObject({
    state: 'done',
    summary: { status: 'created', path, replaced: true },
  });
  expect(readdirSync(folder).sort()).toEqual(['_검사결과.txt', 'a.pdf', 'a_아웃라인.pdf']);
  expect(readFileSync(join(folder, '_검사결과.txt'), 'utf8')).toContain(`  - 아웃라인 사본: 1/1쪽 · ${path}`);
  expect(JSON.parse(readFileSync(recordPath, 'utf8'))).toMatchObject({
    outline: { status: 'created', pages_outlined: 1 },
  });
  const log = readFileSync(join(runtime().userDataDir, 'intake-outline/outline-log.jsonl'), 'utf8');
  expect(JSON.parse(log)).toMatchObject({ event: 'done', status: 'created', deliver_attempts: 1 });
  expect(log).not.toMatch(/Kim|a\.pdf|_아웃라인/);
  expect(statuses.map(({ queued, active }) => [queued, active])).toEqual(
    expect.arrayContaining([
      [1, false],
      [0, true],
    ]),
  );
  expect(statuses.at(-1)).toMatchObject({ active: false, queued: 0, submitKey: null });
});

test('switched off, files that wait are forgotten', async () => {
  const download = stage.core.jobs.add('download');
  writeFileSync(join(folder, 'a.pdf'), new SmallPdf().page().bytes());
  const { order, toOutline } = await inspected('a.pdf');
  await outlines.queue(order, toOutline);
  expect(outlines.status()).toMatchObject({ active: false, queued: 1, submitKey: 'S1' });
  expect(await outlines.row('S1')).toMatchObject({ submit_id: 'S1', client_label: 'Kim' });
  expect(stage.core.queuedOutlines('S1')).toEqual(new Set(['a.pdf']));

  outlines.stop(); // Else the queue may see for itself that it is off, and forget them first.
  await stage.set({});
  expect(await outlines.applySettings()).toEqual({ on: false, cleared: 1 });
  expect(await outlineOf('a.pdf')).toMatchObject({ state: 'skipped', summary: { code: 'off' } });
  expect((await readFolderLines(folder)).files['a.pdf']?.outline).toEqual(['아웃라인 사본: 건너뜀 — 설정 꺼짐']);
  expect(sent).toEqual([]);
  await outlines.queue(order, toOutline);
  expect(outlines.status().queued).toBe(0);
  stage.core.jobs.finish(download, 'done');
});

test('a folder that imposition watches can’t gather copies', async () => {
  await serviceRegistry.get('settings')!.saveSettings('impose_auto', { folder: join(stage.base, 'watched') });
  const others = { savePath: folder, printCopyPath: '', imposePath: '' };
  expect(await outlines.checkFolder({ dir: stage.base, ...others, savePath: '' })).toEqual({
    ...{ status: 'conflict', key: 'imposeWatch', relation: 'above' },
  });
  expect(await outlines.checkFolder({ dir: join(stage.base, 'none'), ...others })).toEqual({ status: 'missing' });
});
