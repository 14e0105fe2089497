import { spawn } from 'node:child_process';
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import * as mupdf from 'mupdf';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { SmallPdf } from '../../../../engine/testing/SmallPdf.ts';
import { runtime } from '../../../node/runtime.ts';
import type { IntakeRef } from '../../../shared/intake/intakeJobs.ts';
import { intakeFolderRef } from '../../../shared/intake/orderInfo.ts';
import type { OriginalsPolicy } from '../../../shared/intake/receivedFile.ts';
import { killEngineProcesses } from '../../engine/engineProcesses.ts';
import { killAllSpawnedProcesses, spawnPython } from '../../engine/spawnPython.ts';
import { Deliveries } from '../delivery/Deliveries.ts';
import { intakeStage } from '../intakeStage.ts';
import { openRetention } from '../originals/IntakeRetention.ts';
import { Originals } from '../originals/Originals.ts';
import { OutlineCopies } from '../outlines/OutlineCopies.ts';
import { INSPECT_REPORT_NAME } from '../report/inspectReport.ts';
import type { ArchiveMember, InspectionOrder } from '../steps.ts';
import { UnfinishedFiles } from '../UnfinishedFiles.ts';
import { Reach } from '../workWithinReach.ts';
import { Inspection } from './Inspection.ts';

vi.mock('../../engine/spawnPython.ts', async (original) => {
  const real = await original<typeof import('../../engine/spawnPython.ts')>();
  return { ...real, spawnPython: vi.fn(real.spawnPython) };
});

let stage: ReturnType<typeof intakeStage>;
let inspection: Inspection;
let customer: string;
let reported: string[];

beforeEach(async () => {
  stage = intakeStage();
  await stage.set({});
  reported = [];
  inspection = new Inspection(stage.core, new Originals(stage.core, openRetention(stage.core)), {
    ask: async () => ({}),
    sendSummary: (recordPath) => void reported.push(recordPath),
    deliveries: new Deliveries(stage.core, () => undefined),
    outlines: new OutlineCopies(stage.core, () => undefined),
  });
  customer = join(stage.base, 'Kim');
  submitId = `S${++submissions}`;
  mkdirSync(customer);
});

let codes = 0;
let submissions = 0;
let submitId: string;

/** A file that has just come to lie in the customer's folder. */
function received(
  file: string,
  content: Uint8Array,
  { source, ...more }: Partial<InspectionOrder> & { source?: Partial<IntakeRef> } = {},
): InspectionOrder {
  const pdfPath = join(customer, file);
  writeFileSync(pdfPath, content);
  const intake = { ...intakeFolderRef('Kim', '2026-11-05 05:30:00', null, submitId), ...source };
  const about = { file, folder: customer, intake, contentCode: `c${++codes}`, origName: file };
  const fileKey = stage.core.jobs.add('download', { ...about, path: pdfPath });
  const policy: OriginalsPolicy = {
    ...{ mode: 'keep', retention: true, retentionDays: 7, downgraded: false, baseDir: stage.base, unzip: true },
  };
  stage.core.jobs.finish(fileKey, 'done');
  return {
    ...{ pdfPath, targetDir: customer, contentCode: about.contentCode, submitId, ref: { ...about, fileKey } },
    ...{ policy, isOrder: true, productLabel: '', bundle: [], productOption: '', ...more },
  };
}

const receive = (...file: Parameters<typeof received>) => inspection.queue(received(...file));

/** Waits until everything has been done to every file. */
const processed = () =>
  vi.waitFor(async () => {
    const files = Object.values((await stage.core.results.load(submitId))?.files ?? {});
    expect(files.map((file) => file.processed)).toEqual(files.map(() => true));
  });

const content = () => readdirSync(customer).sort();
const report = () => readFileSync(join(customer, INSPECT_REPORT_NAME), 'utf8').split('\r\n');

function restricted(bytes: Uint8Array): Uint8Array {
  const pdf = new mupdf.PDFDocument(bytes);
  return pdf.saveToBuffer('encrypt=aes-256,owner-password=x,permissions=0').asUint8Array().slice();
}

function illustratorFile(): Uint8Array {
  const pdf = new SmallPdf();
  const header = '%%Creator: Adobe Illustrator(R) 24.0\r%%AI8_CreatorVersion: 28.7.7\r';
  const data = `/AIMetaData ${pdf.stream('', header)}/AIPrivateData1 ${pdf.rawStream('', Buffer.alloc(7000))}`;
  return pdf.page({ more: `/PieceInfo<</Illustrator<</Private<<${data}>>>>>>` }).bytes();
}

test('the files of an order get their page counts, fixed copies, records and a report', async () => {
  const damaged = new SmallPdf().page();
  damaged.page({ content: damaged.rawStream('/Filter/FlateDecode', Buffer.from('no packed data')) });
  receive('clean.pdf', new SmallPdf().page().page().bytes());
  receive('damaged.pdf', damaged.bytes());
  receive('restricted.pdf', restricted(new SmallPdf().page().page().page().bytes()));
  receive('logo.ai', illustratorFile());
  await processed();

  expect(content()).toEqual([
    INSPECT_REPORT_NAME,
    'clean_2p.pdf',
    'damaged.pdf',
    'logo_1p.ai',
    'logo_1p_보정.pdf',
    'restricted_3p.pdf',
    'restricted_3p_보정.pdf',
  ]);
  const [headline, , ...rest] = report();
  expect(headline).toBe('\uFEFFQK PDF 검사 결과 — 원본 파일은 수정하지 않았습니다.');
  expect(rest).toEqual([
    '',
    '[위험] damaged.pdf',
    '  - 2페이지 손상 — 쪽 내용 데이터가 깨져 일부만 나오거나 빈 쪽으로 나옴. 고객에게 다시 요청하세요',
    '',
    '[주의] restricted_3p.pdf',
    '  - 인쇄·편집 제한(암호 없이 열림) — 제한을 푼 보정본을 만들었습니다',
    '  - 보정본: restricted_3p_보정.pdf (구조 보정)',
    '  - 구조 보정: 편집·인쇄 제한 해제',
    '',
    '[정상] clean_2p.pdf',
    '  - 2페이지',
    '',
    '[정상] logo_1p.ai',
    '  - 1페이지',
    '  - 보정본: logo_1p_보정.pdf (일러 전용 데이터 제거(7 KB))',
    '  - 구조 보정: 일러 전용 데이터 제거(7 KB)',
    '',
    '─ 상세 ─',
    '',
    '■ damaged.pdf',
    '  쪽 내용 데이터(압축) 손상 1쪽: p2 — 풀 수 없음',
    '',
    '■ logo_1p.ai',
    '  일러 파일(형식 CC(2020 이후), 저장 프로그램 28.7.7)',
    '',
  ]);
  const records = reported.map((path) => JSON.parse(readFileSync(path, 'utf8')));
  expect(records.map(({ local, result, final }) => [local.file_name, result.verdict, final?.applied])).toEqual([
    ['clean_2p.pdf', 'ok', undefined],
    ['damaged.pdf', 'danger', undefined],
    ['restricted_3p.pdf', 'caution', ['structfix']],
    ['logo_1p.ai', 'ok', ['structfix']],
  ]);
});

test('files out of an archive and those put in by hand are on record here only; one that came with its PDF is not mended', async () => {
  const ended = vi.fn();
  const names = ['card.ai', 'Card.pdf'];
  const archive = {
    ...{ contentCode: 'zip', index: 3, zipName: 'all.zip', zipRecordPath: null },
    names,
    recordBase: 'zip',
  };
  receive('card.ai', illustratorFile(), { archive: { ...archive, ended } });
  const source = { source: 'direct', direct_id: 'batch' } as const;
  receive('own.pdf', new SmallPdf().page().bytes(), { isOrder: false, source });
  await vi.waitFor(() => expect(report()).toContain('[정상] own.pdf'));
  await vi.waitFor(() => expect(ended).toHaveBeenCalled()); // It began by looking for its PDF.
  expect(reported).toEqual([]);
  expect(content()).toEqual([INSPECT_REPORT_NAME, 'card_1p.ai', 'own.pdf']);
  expect(report()).toContain('  - 같은 이름의 PDF가 있어 일러 파일은 인쇄용으로 보내지 않음');
  const [recordPath] = ended.mock.lastCall!;
  expect(basename(recordPath)).toBe('zip~3.json');
  expect(JSON.parse(readFileSync(recordPath, 'utf8'))).toMatchObject({
    source: { content_code: null, archive: { content_code: 'zip', member: 3 } },
    ai_pdf_sibling: { pdf: 'Card.pdf' },
  });
});

test('a book that is put in by hand twice is no same file here, and imposition can tell that it is', async () => {
  const books = join(stage.base, 'books');
  mkdirSync(books);
  await stage.set({ imposeSend: true, imposePath: books, imposeDefaultKind: 'saddle' });
  const source = { source: 'direct', direct_id: 'twice' } as const;
  const book = restricted(new SmallPdf().page().bytes());
  for (const name of ['one.pdf', 'two.pdf']) {
    customer = join(stage.base, 'by hand', name);
    mkdirSync(customer, { recursive: true });
    receive(name, book, { isOrder: false, source });
  }
  const files = () => readdirSync(books, { recursive: true, encoding: 'utf8' });
  await vi.waitFor(() => expect(files().filter((name) => name.endsWith('보정.pdf'))).toHaveLength(2));

  const sidecars = files().filter((name) => name.endsWith('.json'));
  const [one, two] = sidecars.map((name) => JSON.parse(readFileSync(join(books, name), 'utf8')));
  const sha256 = createHash('sha256').update(book).digest('hex');
  expect(one.content).toEqual({ sha256, size: book.length });
  expect([two.content, two.intakeRef.orderKey]).toEqual([one.content, one.intakeRef.orderKey]);
  const inspections = stage.core.jobs.jobsWhere(({ kind }) => kind === 'inspect');
  expect(inspections.map(({ summary }) => summary?.sameFile)).toEqual([null, null]);
});

test('an archive hears of each of its files, also when inspection is off or breaks', async () => {
  await stage.set({ inspect: false });
  const ended = vi.fn();
  const archive = { ended, names: [] as string[] } as unknown as ArchiveMember;
  receive('a.pdf', Buffer.from('a'), { archive });
  await vi.waitFor(() => expect(ended).toHaveBeenCalledTimes(1));
  expect(stage.core.jobs.jobsWhere(({ kind }) => kind === 'inspect')).toEqual([]);

  const broken = { placeAndApply: () => Promise.reject(new Error('broken')), finishDiscard: vi.fn() };
  const other = new Inspection(stage.core, broken, {
    ask: vi.fn(),
    sendSummary: vi.fn(),
    deliveries: new Deliveries(stage.core, () => undefined),
    outlines: new OutlineCopies(stage.core, () => undefined),
  });
  await stage.set({});
  other.queue(received('b.pdf', Buffer.from('b'), { archive }));
  await vi.waitFor(() => expect(ended).toHaveBeenCalledTimes(2));
  expect(ended).toHaveBeenLastCalledWith(null);
});

test('a file is done only when its copy for outlines waits on disk, and no other file waits for that', async () => {
  let enqueue = () => {};
  const queue = vi.fn(() => new Promise<void>((resolve) => (enqueue = resolve)));
  const slow = new Inspection(stage.core, new Originals(stage.core, openRetention(stage.core)), {
    ask: vi.fn(),
    sendSummary: vi.fn(),
    deliveries: new Deliveries(stage.core, () => undefined),
    outlines: { queue },
  });
  const done = async () => {
    const files = Object.entries((await stage.core.results.load(submitId))!.files);
    return files.filter(([, { processed }]) => processed).map(([name]) => name);
  };
  for (const name of ['a.pdf', 'b.pdf']) slow.queue(received(name, new SmallPdf().page().bytes()));
  await vi.waitFor(() => expect(queue).toHaveBeenCalledTimes(2));
  expect(await done()).toEqual([]);
  enqueue();
  await vi.waitFor(async () => expect(await done()).toEqual(['b_1p.pdf']));
});

test('a file that is taken out of the folder before its turn is no damaged one', async () => {
  receive('first.pdf', new SmallPdf().page().bytes());
  receive('gone.pdf', new SmallPdf().page().bytes());
  rmSync(join(customer, 'gone.pdf'));
  await processed();
  expect(content()).toEqual(['first_1p.pdf']);
  expect(reported).toHaveLength(1);
  expect(stage.core.jobs.jobsWhere(({ kind }) => kind === 'inspect')).toMatchObject([
    { file: 'first_1p.pdf', state: 'done' },
    { file: 'gone.pdf', state: 'failed', summary: { reason: '파일 없음' } },
  ]);
});

test.each(['intake_inspect', 'intake_structfix', 'print_normalize'])(
  'a share that is away during %s harms no file',
  async (command) => {
    const print = mkdtempSync(join(runtime().userDataDir, 'print-'));
    await stage.set({ printCopyPath: print, printNormalize: true });
    const pdf = new SmallPdf().page({ size: [600, 845] });
    const interrupted = isAwayDuring(command);
    receive('first.pdf', restricted(pdf.bytes()));
    receive('second.pdf', pdf.page().bytes());
    await interrupted;
    await processed();
    const files = ['first_1p.pdf', 'first_1p_보정.pdf', 'second_2p.pdf'];
    expect(content()).toEqual([INSPECT_REPORT_NAME, ...files]);
    expect(readdirSync(print).sort()).toEqual(files.slice(1));
    expect(report()).toContain('  - 구조 보정: 편집·인쇄 제한 해제');
    const jobs = stage.core.jobs.jobsWhere(({ kind }) => kind !== 'download');
    expect(jobs.map(({ kind, state }) => `${kind} ${state}`).sort()).toEqual([
      ...['inspect done', 'inspect done', 'printcopy done', 'printcopy done', 'structfix done'],
    ]);
    expect(jobs.filter(({ kind }) => kind === 'printcopy')).toMatchObject(
      Array(2).fill({ summary: { norm: { status: 'applied' } } }),
    );
  },
);

test('files wait for their share apart from all others, and the wait counts as no try', async () => {
  const { core, base } = stage;
  const order = received('waiting.pdf', new SmallPdf().page().bytes());
  await core.unfinished.begin({ ...order, filePath: order.pdfPath, id: null, order: {}, clientLabel: '' });
  renameSync(base, `${base} away`);
  inspection.queue(order);
  customer = mkdtempSync(join(runtime().userDataDir, 'disk-'));
  const other = received('other.pdf', new SmallPdf().page().bytes());
  inspection.queue({ ...other, policy: { ...other.policy, baseDir: customer } });
  await vi.waitFor(() => expect(core.jobs.busy).toBe(false));
  expect(content()).toEqual(['other_1p.pdf']);
  expect(core.jobs.jobsWhere(({ kind }) => kind === 'inspect')).toMatchObject([
    { file: 'waiting.pdf', state: 'queued' },
    { file: 'other_1p.pdf', state: 'done' },
  ]);
  const [left] = [...(await new UnfinishedFiles('next run', console).left(async () => undefined)).values()];
  expect(left).toMatchObject({ ref: { file: 'waiting.pdf' }, tries: 0 });
  renameSync(`${base} away`, base);
  await processed();
  expect(readdirSync(order.targetDir)).toEqual(['waiting_1p.pdf']);
});

/** Resolves when the share is back; the engine's first run of that command ends only then. */
function isAwayDuring(command: string): Promise<void> {
  const real = vi.mocked(spawnPython).getMockImplementation()!;
  const looks = vi.spyOn(Reach.prototype, 'wasLost');
  onTestFinished(() => looks.mockRestore());
  const isNoticed = () => vi.waitFor(async () => expect(await looks.mock.results.at(-1)?.value).toBe(true));
  return new Promise((resolve) => {
    vi.mocked(spawnPython).mockImplementation((options) => {
      if (options.payload.type !== command) return real(options);
      vi.mocked(spawnPython).mockImplementation(real);
      renameSync(stage.base, `${stage.base} away`);
      const run = real(options);
      const end = Promise.allSettled([run.promise, isNoticed()]).then(() => {
        renameSync(`${stage.base} away`, stage.base);
        resolve();
        return run.promise;
      });
      return { ...run, promise: end };
    });
  });
}

/** Lets the engine come to grief over files of these names. */
function failOver(names: Readonly<Record<string, { command: string; signal: 'SIGSTOP' | 'SIGKILL' }>>): void {
  const real = vi.mocked(spawnPython).getMockImplementation()!;
  onTestFinished(() => void vi.mocked(spawnPython).mockImplementation(real));
  vi.mocked(spawnPython).mockImplementation((options) => {
    const { type, input = '' } = options.payload as { type: string; input?: string };
    const fate = Object.entries(names).find(([name]) => input.includes(name))?.[1];
    if (fate?.command !== type) return real(options);
    const run = real({ ...options, timeout: 4000 });
    process.kill(run.child.pid!, fate.signal);
    return run;
  });
}

// Windows knows no signal that stops a process.
test.skipIf(process.platform === 'win32')('an engine that hangs or dies harms no other file', async () => {
  failOver({
    hangs: { command: 'intake_inspect', signal: 'SIGSTOP' },
    dies: { command: 'intake_inspect', signal: 'SIGKILL' },
    unfixed: { command: 'intake_structfix', signal: 'SIGKILL' },
  });
  const page = new SmallPdf().page().bytes();
  receive('hangs.pdf', page);
  receive('dies.pdf', restricted(page));
  receive('unfixed.pdf', restricted(new SmallPdf().page().page().bytes()));
  receive('well.pdf', restricted(new SmallPdf().page().page().page().bytes()));
  await processed();
  expect(content()).toEqual([
    INSPECT_REPORT_NAME,
    'dies.pdf',
    'hangs.pdf',
    'unfixed_2p.pdf',
    'well_3p.pdf',
    'well_3p_보정.pdf',
  ]);
  expect(report().slice(3)).toEqual([
    '[주의] dies.pdf',
    '  - 검사 실패 — 직접 확인하세요',
    '',
    '[주의] hangs.pdf',
    '  - 검사 실패 — 직접 확인하세요',
    '',
    '[주의] unfixed_2p.pdf',
    '  - 편집 제한 암호가 걸려 있습니다(아웃라인·수정이 막힐 수 있음)',
    '  - 구조 보정 실패 — 보정 프로그램이 도중에 끝남 (보정본에 넣지 않음)',
    '',
    '[주의] well_3p.pdf',
    '  - 인쇄·편집 제한(암호 없이 열림) — 제한을 푼 보정본을 만들었습니다',
    '  - 보정본: well_3p_보정.pdf (구조 보정)',
    '  - 구조 보정: 편집·인쇄 제한 해제',
    '',
  ]);
});

test('an application that is killed in the middle of a fix leaves the received file and nothing else', async () => {
  const pages = new SmallPdf();
  for (let page = 0; page < 2000; page += 1) pages.page();
  const order = received('large.pdf', restricted(pages.bytes()), { isOrder: false });
  const script = `
    const { importTypeScript } = await import('./tools/importTypeScript.js');
    const { intakeStage } = await importTypeScript('app/service/intake/intakeStage.ts');
    const { Originals } = await importTypeScript('app/service/intake/originals/Originals.ts');
    const { openRetention } = await importTypeScript('app/service/intake/originals/IntakeRetention.ts');
    const { Inspection } = await importTypeScript('app/service/intake/inspection/Inspection.ts');
    const { core } = intakeStage();
    new Inspection(core, new Originals(core, openRetention(core)), { sendSummary() {}, deliveries: { announceCopy: () => null, announce: () => () => null } }).queue(${JSON.stringify(order)});`;
  const application = spawn(process.execPath, ['--input-type=module', '-e', script], { stdio: 'inherit' });
  const isWritten = () => expect(content()).toContainEqual(expect.stringMatching(/\.part/));
  await vi.waitFor(isWritten, { interval: 5 });
  application.kill('SIGKILL');
  await once(application, 'exit');
  isWritten();

  killEngineProcesses();
  await inspection.start();
  expect(content()).toEqual(['large.pdf']);
});

test('a file that is being inspected when the application closes gets no result', async () => {
  receive('a.pdf', new SmallPdf().page().bytes());
  const runs = vi.mocked(spawnPython).mock.results;
  const earlier = runs.length;
  await vi.waitFor(() => expect(runs.length).toBeGreaterThan(earlier));
  killAllSpawnedProcesses();
  await expect(runs.at(-1)?.value.promise).rejects.toThrow();
  await wait(1000); // A failed inspection would be on record by then.
  expect(content()).toEqual(['a.pdf']);
  expect(stage.core.jobs.jobsWhere(({ kind }) => kind === 'inspect')).toMatchObject([{ state: 'running' }]);
});
