import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { rename, statfs } from 'node:fs/promises';
import { join } from 'node:path';
import { constants, deflateRawSync } from 'node:zlib';
import iconv from 'iconv-lite';
import { beforeEach, expect, test, vi } from 'vitest';
import { ENCRYPTED, makeZip, NAME_IS_UTF8, type ZipEntry } from '../../../../engine/testing/makeZip.ts';
import { intakeFolderRef } from '../../../shared/intake/orderInfo.ts';
import type { OriginalsPolicy } from '../../../shared/intake/receivedFile.ts';
import { killEngineProcesses } from '../../engine/engineProcesses.ts';
import { intakeStage } from '../intakeStage.ts';
import { openRetention } from '../originals/IntakeRetention.ts';
import { Originals } from '../originals/Originals.ts';
import { readFolderLines } from '../records/folderLines.ts';
import { intakeRecordPath } from '../records/inspectRecord.ts';
import { INSPECT_REPORT_NAME } from '../report/inspectReport.ts';
import type { InspectionOrder, ReceivedFile } from '../steps.ts';
import { Archives } from './Archives.ts';
import { MemberFiles } from './MemberFiles.ts';

vi.mock('node:fs/promises', async (original) => {
  const real = await original<typeof import('node:fs/promises')>();
  return { ...real, rename: vi.fn(real.rename), statfs: vi.fn(real.statfs) };
});

let stage: ReturnType<typeof intakeStage>;
let archives: Archives;
let customer: string;
let inspected: InspectionOrder[];
let summaries: string[];

beforeEach(async () => {
  stage = intakeStage();
  await stage.set({});
  inspected = [];
  summaries = [];
  archives = new Archives(stage.core, new Originals(stage.core, openRetention(stage.core)), {
    inspect: (order) => void inspected.push(order),
    sendSummary: (recordPath) => void summaries.push(recordPath),
  });
  customer = join(stage.base, 'Kim');
  mkdirSync(customer);
});

let codes = 0;

/** An archive that has just come to lie in the customer's folder. */
function received(entries: readonly ZipEntry[], contentCode: string | null = `c${++codes}`): ReceivedFile {
  const file = 'order.zip';
  const filePath = makeZip(join(customer, file), entries);
  const intake = intakeFolderRef('Kim', '2026-11-05 05:30:00', null, 'S1');
  const about = { file, folder: customer, intake, contentCode, origName: file };
  const fileKey = stage.core.jobs.add('download', { ...about, path: filePath });
  stage.core.jobs.finish(fileKey, 'done');
  const policy: OriginalsPolicy = {
    mode: 'separate',
    retention: true,
    retentionDays: 7,
    downgraded: false,
    baseDir: stage.base,
    unzip: true,
  };
  return {
    filePath,
    targetDir: customer,
    contentCode,
    submitId: 'S1',
    id: null,
    order: {},
    clientLabel: 'Kim',
    ref: { ...about, fileKey },
    policy,
  };
}

/** Everything below the base folder but the report, so that nothing outside the customer's goes unseen. */
const content = () =>
  readdirSync(stage.base, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile() && entry.name !== INSPECT_REPORT_NAME)
    .map((entry) =>
      join(entry.parentPath, entry.name)
        .slice(customer.length + 1)
        .replaceAll('\\', '/'),
    )
    .sort();

const unzipJob = () => stage.core.jobs.jobsWhere(({ kind }) => kind === 'unzip').at(-1);

const recordOf = (contentCode: string) =>
  JSON.parse(readFileSync(intakeRecordPath(contentCode, '', new Date()), 'utf8'));

const inCodePage949 = (name: string) => iconv.encode(name, 'cp949');

test.each<{ packer: string; entries: ZipEntry[]; files: string[] }>([
  {
    packer: 'Windows',
    entries: [
      { name: '주문/', flags: NAME_IS_UTF8 },
      { name: '주문/명함.pdf', flags: NAME_IS_UTF8 },
      { name: 'Thumbs.db' },
    ],
    files: ['주문_명함.pdf'],
  },
  {
    packer: 'macOS',
    entries: ['주문/명함.pdf', '__MACOSX/주문/._명함.pdf', '.DS_Store'].map((name) => ({
      name: name.normalize('NFD'),
    })),
    files: ['주문_명함.pdf'],
  },
  {
    packer: 'an old Korean one',
    entries: ['똠방각하\\펲시콜라.ai', '카키.pdf'].map((name) => ({ name: inCodePage949(name) })),
    files: ['똠방각하_펲시콜라.ai', '카키.pdf'],
  },
  {
    packer: 'somebody who wants out of the folder',
    entries: ['../../a.pdf', '/etc/b.pdf', 'C:\\c.pdf', 'a.pdf', 'CON.pdf'].map((name) => ({ name })),
    files: ['C__c.pdf', '_CON.pdf', 'a (1).pdf', 'a.pdf', 'etc_b.pdf'],
  },
])('the files of an archive by $packer lie in the customer’s folder', async ({ entries, files }) => {
  const zip = received(entries.map((entry) => ({ data: 'content', ...entry })));
  await archives.queue(zip);
  expect(content()).toEqual([...files, 'order.zip'].sort());
  for (const name of files) expect(readFileSync(join(customer, name), 'utf8')).toBe('content');
  expect(unzipJob()).toMatchObject({ state: 'done', summary: { level: 'note', code: null, pdf: files.length } });
});

/** Zeros that a packer made small, however many: the same packed block again and again. */
function zeros(size: number): Pick<ZipEntry, 'packed' | 'size'> {
  const block = 2 ** 24;
  const packed = deflateRawSync(Buffer.alloc(block), { finishFlush: constants.Z_FULL_FLUSH });
  return { packed: Buffer.concat([...Array(size / block).fill(packed), deflateRawSync('')]), size };
}

const PROBLEM = '위험/order.zip';

test.each<{ archive: string; entries: ZipEntry[]; code: string; state?: string; files: string[] }>([
  {
    archive: 'a password',
    entries: [{ name: 'a.pdf', flags: ENCRYPTED }],
    code: 'archive_encrypted',
    files: [PROBLEM],
  },
  { archive: 'a wrong checksum', entries: [{ name: 'a.pdf', checksum: 1 }], code: 'archive_damaged', files: [PROBLEM] },
  {
    archive: '2,001 files',
    entries: Array.from({ length: 2001 }, (_, at) => ({ name: `${at}.pdf` })),
    code: 'archive_too_many',
    files: [PROBLEM],
  },
  {
    archive: 'a bomb',
    entries: [{ name: 'a.pdf', ...zeros(5 * 2 ** 30) }],
    code: 'archive_suspicious',
    files: [PROBLEM],
  },
  {
    archive: 'a packing that nobody knows',
    entries: [{ name: 'a.pdf', method: 97, size: 5 }],
    code: 'archive_unsupported',
    state: 'failed',
    files: ['order.zip'],
  },
])('nothing is left of an archive with $archive', async ({ entries, code, state = 'done', files }) => {
  const zip = received([{ name: 'good.pdf', data: 'good' }, ...entries]);
  await archives.queue(zip);
  expect(content()).toEqual(files);
  expect(unzipJob()).toMatchObject({ state, summary: { code, pdf: 0 } });
  expect(inspected).toEqual([]);
  expect(recordOf(zip.contentCode!).archive).toMatchObject({ code, status: 'failed' });
  expect((await readFolderLines(customer)).files['order.zip']).toMatchObject({ force: true });
});

test('an archive is put away once the last of its files has been inspected, however that ended', async () => {
  const zip = received(['a.pdf', 'b.ai', 'c.png'].map((name) => ({ name })));
  await archives.queue(zip);
  expect(inspected.map(({ pdfPath, contentCode }) => [pdfPath, contentCode])).toEqual([
    [join(customer, 'a.pdf'), null],
    [join(customer, 'b.ai'), null],
  ]);
  expect(inspected[1]?.archive).toMatchObject({ index: 1, names: ['a.pdf', 'b.ai', 'c.png'], zipName: 'order.zip' });

  inspected[1]?.archive?.ended?.(null);
  await new Promise((resolve) => setTimeout(resolve, 50));
  expect(content()).toContain('order.zip');

  inspected[0]?.archive?.ended?.(null);
  await vi.waitFor(() => expect(content()).toContain('원본/order.zip'));
  await vi.waitFor(async () => {
    const { files } = (await stage.core.results.load('S1'))!;
    expect(
      Object.keys(files)
        .filter((name) => files[name]?.processed)
        .sort(),
    ).toEqual(['c.png', 'order.zip']);
  });
  expect(recordOf(zip.contentCode!)).toMatchObject({
    local: { file_path: join(customer, '원본', 'order.zip'), archive_members: ['a.pdf', 'b.ai', 'c.png'] },
    archive: { pdf: 2, other: 1, code: null, status: 'done' },
  });
  expect(summaries).toEqual([intakeRecordPath(zip.contentCode, '', new Date())]);
});

test('an archive that comes again is not unpacked again, neither while its files are worked on nor later', async () => {
  const entries = [{ name: 'a.pdf' }, { name: 'inner.zip' }];
  const zip = received(entries, 'same');
  await archives.queue(zip);
  expect(unzipJob()).toMatchObject({ state: 'done', summary: { level: 'caution', nested: 1 } });
  for (const _ of [1, 2]) {
    await archives.queue(received(entries, 'same'));
    expect(unzipJob()).toMatchObject({ state: 'done', summary: { level: 'note', already: true } });
    inspected[0]?.archive?.ended?.(null);
    await vi.waitFor(() => expect(recordOf('same').archive.status).toBe('done'));
  }
  expect(inspected).toHaveLength(1);
});

test('when one file cannot get its name, none stays', async () => {
  const real = vi.mocked(rename).getMockImplementation()!;
  let files = 0;
  vi.mocked(rename).mockImplementation(async (from, to) => {
    if (String(from).includes('.qk-unzip-') && ++files === 3) throw Object.assign(new Error(`${to}`), { code: 'EIO' });
    return real(from, to);
  });
  await archives.queue(received(['a', 'b', 'c', 'd'].map((name) => ({ name: `${name}.pdf` }))));
  vi.mocked(rename).mockImplementation(real);
  expect(content()).toEqual(['order.zip']);
  expect(unzipJob()).toMatchObject({ state: 'failed', summary: { code: 'archive_failed', reason: 'EIO' } });
});

test.each([
  { moment: 'before the first file has its name', renames: 1 },
  { moment: 'between two names', renames: 2 },
])(
  'an archive whose share goes away $moment is unpacked when that is back, and no file lies there twice',
  async ({ renames }) => {
    const real = vi.mocked(rename).getMockImplementation()!;
    let named = 0;
    let isAway = false;
    vi.mocked(rename).mockImplementation(async (from, to) => {
      const isMember = !isAway && String(from).includes('.qk-unzip-');
      if (isMember && ++named === renames) renameSync(stage.base, `${stage.base} away`);
      isAway ||= !existsSync(stage.base);
      return real(from, to);
    });
    const unpacked = archives.queue(received([{ name: 'a.pdf' }, { name: 'b.pdf' }]));
    await vi.waitFor(() => expect([isAway, unzipJob()?.state]).toEqual([true, 'queued']));
    vi.mocked(rename).mockImplementation(real);
    renameSync(`${stage.base} away`, stage.base);
    await unpacked;
    await vi.waitFor(() => expect(content()).toEqual(['a.pdf', 'b.pdf', 'order.zip']));
    expect(unzipJob()).toMatchObject({ state: 'done', summary: { code: null, pdf: 2 } });
  },
);

test.each<{ done: string; policy: Partial<OriginalsPolicy>; line: string }>([
  { done: 'put away', policy: {}, line: "'원본' 폴더로 옮김" },
  { done: 'deleted', policy: { mode: 'discard', retention: false }, line: '원본: 지움' },
])('an archive is reported as $done, though its share goes away right after that', async ({ policy, line }) => {
  const zip = received([{ name: 'a.pdf' }]);
  await archives.queue({ ...zip, policy: { ...zip.policy, ...policy } });
  const real = vi.mocked(rename).getMockImplementation()!;
  const report = join(customer, INSPECT_REPORT_NAME);
  vi.mocked(rename).mockImplementation(async (from, to) => {
    if (to === report) renameSync(stage.base, `${stage.base} away`);
    return real(from, to);
  });
  const suspend = vi.spyOn(stage.core.jobs, 'suspend');
  inspected[0]?.archive?.ended?.(null);
  await vi.waitFor(() => expect(suspend).toHaveBeenCalled());
  vi.mocked(rename).mockImplementation(real);
  renameSync(`${stage.base} away`, stage.base);
  await vi.waitFor(() => expect(readFileSync(report, 'utf8')).toContain(line));
  expect(existsSync(zip.filePath)).toBe(false);
});

test('an archive stays packed when its files would fill the disk', async () => {
  const almostFull = { bavail: 10 * 2 ** 30 + 6, bsize: 1 } as Awaited<ReturnType<typeof statfs>>;
  vi.mocked(statfs).mockResolvedValueOnce(almostFull);
  await archives.queue(received([{ name: 'a.pdf', data: '7 bytes' }]));
  expect(content()).toEqual(['order.zip']);
  expect(unzipJob()).toMatchObject({ state: 'failed', summary: { code: 'archive_no_space', totalSize: 7 } });
});

test('an application that is killed while it unpacks leaves nothing that its next start does not remove', async () => {
  const zip = received([{ name: 'a.pdf' }, { name: 'large.pdf', ...zeros(2 ** 30) }]);
  const script = `
    const { importTypeScript } = await import('./tools/importTypeScript.js');
    const { intakeStage } = await importTypeScript('app/service/intake/intakeStage.ts');
    const { Archives } = await importTypeScript('app/service/intake/archives/Archives.ts');
    await new Archives(intakeStage().core).queue(${JSON.stringify(zip)});`;
  const application = spawn(process.execPath, ['--input-type=module', '-e', script], { stdio: 'inherit' });
  await vi.waitFor(() => expect(content()).toHaveLength(3), { interval: 5 });
  application.kill('SIGKILL');
  await once(application, 'exit');
  expect(content()).toHaveLength(3);

  killEngineProcesses();
  await archives.start();
  expect(content()).toEqual(['order.zip']);
});

test('it is removed also where the share comes back only after that start', async () => {
  const { paths } = await MemberFiles.begin(stage.core, customer, ['a.pdf']);
  writeFileSync(paths[0]!, '');
  renameSync(stage.base, `${stage.base} away`);
  await archives.start();
  renameSync(`${stage.base} away`, stage.base);
  await vi.waitFor(() => expect(content()).toEqual([]));
});

test('killed while the files get their names, the next start removes all: the archive comes again', async () => {
  const real = vi.mocked(rename).getMockImplementation()!;
  const members = (from: unknown) => String(from).includes('.qk-unzip-');
  let named = 0;
  vi.mocked(rename).mockImplementation((from, to) =>
    members(from) && ++named > 1 ? new Promise(() => {}) : real(from, to),
  );
  void archives.queue(received([{ name: 'a.pdf' }, { name: 'b.pdf' }, { name: 'c.pdf' }]));
  await vi.waitFor(() => expect(named).toBe(2));
  vi.mocked(rename).mockImplementation(real);

  const { core } = intakeStage();
  await new Archives(core, new Originals(core, openRetention(core)), {
    inspect() {},
    sendSummary() {},
  }).start();
  expect(content()).toEqual(['order.zip']);
});
