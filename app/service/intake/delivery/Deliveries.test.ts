import { mkdirSync, mkdtempSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test, vi } from 'vitest';
import { SmallPdf } from '../../../../engine/testing/SmallPdf.ts';
import { runtime } from '../../../node/runtime.ts';
import { intakeFolderRef } from '../../../shared/intake/orderInfo.ts';
import { intakeStage } from '../intakeStage.ts';
import { openRetention } from '../originals/IntakeRetention.ts';
import { Originals } from '../originals/Originals.ts';
import { intakeRecordPath, saveIntakeInspectRecord } from '../records/inspectRecord.ts';
import { Reach } from '../workWithinReach.ts';
import { Deliveries, type FinishedFile } from './Deliveries.ts';

let stage: ReturnType<typeof intakeStage>;
let deliveries: Deliveries;
let summaries: string[];
const at = (name: string) => join(stage.base, name);

beforeEach(async () => {
  stage = intakeStage();
  await stage.set({ printCopyPath: at('print'), imposeSend: true, imposePath: at('impose') });
  mkdirSync(at('impose/saddle'), { recursive: true });
  summaries = [];
  deliveries = new Deliveries(stage.core, (recordPath) => void summaries.push(recordPath));
});

async function finished(name: string, facts: Partial<FinishedFile> = {}): Promise<FinishedFile> {
  stage.put({ [`Kim/${name}`]: name });
  const folder = at('Kim');
  const intake = { ...intakeFolderRef('', '', null, 'S1'), order_product_option: '' };
  const about = { file: name, folder, intake, contentCode: name };
  const fileKey = stage.core.jobs.add('download', about);
  stage.core.jobs.finish(fileKey, 'done');
  return {
    ...{ pdfPath: join(folder, name), targetDir: folder, contentCode: name, submitId: 'S1', isOrder: true },
    ...{ productLabel: '중철 책자', bundle: [], productOption: '', damaged: false, aiSibling: null },
    content: { hash: 'abc', size: 3 },
    ref: { ...about, fileKey, origName: name },
    policy: await new Originals(stage.core, openRetention(stage.core)).policy(stage.base),
    reach: new Reach(stage.base),
    ...facts,
  };
}

const copyJob = () => stage.core.jobs.jobsWhere(({ kind }) => kind === 'printcopy').at(-1);

async function deliver(file: FinishedFile, about: { finalPath?: string; recordPath?: string } = {}) {
  const copyJobId = deliveries.announceCopy(file, await stage.core.settings());
  return (await deliveries.announce(file, { ...about, copyJobId }))();
}

test('the fixed copy is printed, and imposed with what is known of the file', async () => {
  mkdirSync(at('print'));
  stage.put({ 'Kim/a_보정.pdf': 'fixed' });
  const news = await deliver(await finished('a.pdf'), { finalPath: at('Kim/a_보정.pdf') });

  expect(news).toEqual({ status: 'ok', name: 'a_보정.pdf' });
  expect(readFileSync(at('print/a_보정.pdf'), 'utf8')).toBe('fixed');
  expect(readdirSync(at('impose/saddle')).sort()).toEqual(['a_보정.pdf', 'a_보정.pdf.qk.json']);
  const sidecar = readFileSync(at('impose/saddle/a_보정.pdf.qk.json'), 'utf8');
  expect(JSON.parse(sidecar)).toMatchObject({
    ...{ v: 1, kind: 'saddle', product: '중철 책자', content: { sha256: 'abc', size: 3 } },
    intakeRef: { contentCode: 'a.pdf', submitId: 'S1', orderKey: expect.stringMatching(/^[0-9a-f]{24}$/) },
  });
  expect(sidecar).not.toContain('Kim');
});

test.each<[string, string, Partial<FinishedFile>, string]>([
  ['a damaged file', 'a.pdf', { damaged: true }, 'skipped_danger'],
  ['an Illustrator file without a fixed copy', 'a.ai', {}, 'skipped_ai'],
  ['an Illustrator file whose PDF is there', 'a.ai', { aiSibling: {} }, 'skipped_ai_pdf_sibling'],
])('%s is not printed', async (_, name, facts, status) => {
  mkdirSync(at('print'));
  expect(await deliver(await finished(name, facts))).toEqual({ status });
  expect(copyJob()).toMatchObject({ state: 'skipped', summary: { status } });
  expect([...readdirSync(at('print')), ...readdirSync(at('impose/saddle'))]).toEqual([]);
});

test('pages of nearly a standard size are fitted to it in the print copy, and the file stays as it is', async () => {
  await stage.set({ printCopyPath: at('print'), printNormalize: true });
  const pdf = new SmallPdf().page({ size: [600, 845] }).bytes();
  const file = await finished('a.pdf');
  writeFileSync(file.pdfPath, pdf);
  expect(await deliver(file)).toMatchObject({ status: 'failed', retry: true, norm: { status: 'applied' } });

  mkdirSync(at('print'));
  deliveries.start();
  await deliveries.retryPrintCopyNow();
  deliveries.stop();
  expect(readFileSync(file.pdfPath).equals(pdf)).toBe(true);
  expect(readFileSync(at('print/a.pdf')).equals(pdf)).toBe(false);
  expect(copyJob()).toMatchObject({
    summary: { status: 'ok', norm: { sizes: [{ key: 'A4', count: 1 }], changed: 1 } },
  });
  expect(readdirSync(join(runtime().userDataDir, 'intake-print-norm'))).toEqual([]);
});

test('a book that can’t be sent to imposition for three days is named to the user', async () => {
  const told: unknown[] = [];
  stage.bus.addObserver('KeepUntilRead', null, ({ trouble }) => void told.push(trouble));
  await stage.set({ imposeSend: true, imposePath: at('away') });
  for (const name of ['a.pdf', 'taken away.pdf']) await deliver(await finished(name));
  rmSync(at('Kim/taken away.pdf'));
  const waiting = join(runtime().userDataDir, 'intake-impose-send/pending.json');
  const { items } = JSON.parse(readFileSync(waiting, 'utf8')) as { items: object[] };
  const firstAt = Date.now() - 3 * 86_400_000;
  writeFileSync(waiting, JSON.stringify({ items: items.map((item) => ({ ...item, firstAt })) }));

  const afterRestart = new Deliveries(stage.core, () => undefined);
  afterRestart.start();
  await afterRestart.retryImposeSendNow();
  afterRestart.stop();
  expect(told).toEqual([{ kind: 'sendsGivenUp', folder: at('away'), files: ['a.pdf'] }]);
});

test('copies wait for the share of their file, and only what was taken away is given up', async () => {
  const shop = mkdtempSync(join(runtime().userDataDir, 'shop-'));
  for (const folder of ['print', 'impose']) mkdirSync(join(shop, folder));
  await stage.set({ printCopyPath: join(shop, 'print'), imposeSend: true, imposePath: join(shop, 'impose') });
  stage.put({ 'Kim/a_보정.pdf': 'fixed' });
  const [file, taken] = [await finished('a.pdf'), await finished('taken.pdf')];
  renameSync(stage.base, `${stage.base} away`);
  const waits = { status: 'failed', error: 'access_timeout', retry: true };
  expect(await deliver(file, { finalPath: at('Kim/a_보정.pdf') })).toEqual(waits);
  expect(await deliver(taken)).toEqual(waits);
  deliveries.start();
  await deliveries.retryPrintCopyNow();
  await deliveries.retryImposeSendNow();

  renameSync(`${stage.base} away`, stage.base);
  rmSync(taken.pdfPath);
  expect([await deliveries.retryPrintCopyNow(), await deliveries.retryImposeSendNow()]).toEqual([2, 2]);
  expect([await deliveries.retryPrintCopyNow(), await deliveries.retryImposeSendNow()]).toEqual([0, 0]);
  deliveries.stop();
  expect(readdirSync(join(shop, 'print'))).toEqual(['a_보정.pdf']);
  expect(readdirSync(join(shop, 'impose/중철')).sort()).toEqual(['a_보정.pdf', 'a_보정.pdf.qk.json']);
});

test('settings that can’t be read for a moment keep no file from being printed and imposed', async () => {
  mkdirSync(at('print'));
  const file = await finished('a.pdf');
  const settings = join(runtime().userDataDir, 'settings/customer_intake.json');
  const readable = readFileSync(settings);
  writeFileSync(settings, '{');
  expect(await deliver(file)).toMatchObject({ status: 'failed', retry: true });

  writeFileSync(settings, readable);
  deliveries.start();
  await deliveries.retryPrintCopyNow();
  await deliveries.retryImposeSendNow();
  deliveries.stop();
  expect(readdirSync(at('print'))).toEqual(['a.pdf']);
  expect(readdirSync(at('impose/saddle'))).toEqual(['a.pdf', 'a.pdf.qk.json']);
});

test('a file that is taken up again after a restart gets only the copies that it has not yet', async () => {
  mkdirSync(at('print'));
  const file = await finished('a.pdf');
  await deliver(file);
  expect(await deliver({ ...file, isDelivered: true })).toEqual({ status: 'ok', name: 'a.pdf' });
  expect(readdirSync(at('print'))).toEqual(['a.pdf']);
  expect(readdirSync(at('impose/saddle'))).toEqual(['a.pdf', 'a.pdf.qk.json']);

  rmSync(at('print'), { recursive: true });
  await deliver(file);
  mkdirSync(at('print'));
  expect(await deliver({ ...file, isDelivered: true })).toMatchObject({ status: 'ok' });
  expect(readdirSync(at('print'))).toEqual(['a.pdf']);
});

test('a copy that comes later is told of wherever it failed before', async () => {
  const file = await finished('a.pdf');
  const recordPath = intakeRecordPath('a.pdf', '', new Date());
  const record = { ...file, fileName: 'a.pdf', result: { ok: false }, at: new Date(), recordPath, aiSibling: null };
  await saveIntakeInspectRecord(stage.core, { ...record, printCopy: 'failed' });
  expect(await deliver(file, { recordPath })).toEqual({ status: 'failed', error: 'not_found', retry: true });
  expect(copyJob()).toMatchObject({ state: 'failed' });

  mkdirSync(at('print'));
  deliveries.start();
  expect(await deliveries.retryPrintCopyNow()).toBe(1);
  deliveries.stop();
  expect(readdirSync(at('print'))).toEqual(['a.pdf']);
  expect(copyJob()).toMatchObject({ state: 'done', summary: { status: 'ok', attempts: 2 } });
  expect(JSON.parse(readFileSync(recordPath, 'utf8'))).toMatchObject({
    print_copy: 'ok',
    print_copy_detail: { attempts: 2 },
  });
  expect(summaries).toEqual([recordPath]);
  await vi.waitFor(() =>
    expect(readFileSync(at('Kim/_검사결과.txt'), 'utf8')).toContain('인쇄용 파일 복사: 완료(a.pdf)'),
  );
});
