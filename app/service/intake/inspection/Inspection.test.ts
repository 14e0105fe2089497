import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import * as mupdf from 'mupdf';
import { beforeEach, expect, test, vi } from 'vitest';
import { SmallPdf } from '../../../../engine/testing/SmallPdf.ts';
import { intakeFolderRef } from '../../../shared/intake/orderInfo.ts';
import type { OriginalsPolicy } from '../../../shared/intake/receivedFile.ts';
import { intakeStage } from '../intakeStage.ts';
import { Originals } from '../originals/Originals.ts';
import { INSPECT_REPORT_NAME } from '../report/inspectReport.ts';
import type { InspectionOrder } from '../steps.ts';
import { Inspection } from './Inspection.ts';

let stage: ReturnType<typeof intakeStage>;
let inspection: Inspection;
let customer: string;
let reported: string[];

beforeEach(async () => {
  stage = intakeStage();
  await stage.set({});
  reported = [];
  inspection = new Inspection(stage.core, new Originals(stage.core), {
    ask: async () => ({}),
    sendSummary: (recordPath) => void reported.push(recordPath),
  });
  customer = join(stage.base, 'Kim');
  mkdirSync(customer);
});

let codes = 0;

/** Queues a file that has just come to lie in the customer's folder. */
function receive(file: string, content: Uint8Array, order: Partial<InspectionOrder> = {}): void {
  const pdfPath = join(customer, file);
  writeFileSync(pdfPath, content);
  const intake = intakeFolderRef('Kim', '2026-11-05 05:30:00', null, 'S1');
  const about = { file, folder: customer, intake, contentCode: `c${++codes}`, origName: file };
  const fileKey = stage.core.jobs.add('download', { ...about, path: pdfPath });
  const policy: OriginalsPolicy = {
    ...{ mode: 'keep', retention: true, retentionDays: 7, downgraded: false, baseDir: stage.base, unzip: true },
  };
  inspection.queue({
    ...{ pdfPath, targetDir: customer, contentCode: about.contentCode, submitId: 'S1', ref: { ...about, fileKey } },
    ...{ policy, isOrder: true, productLabel: '', bundle: [], productOption: '', ...order },
  });
  stage.core.jobs.finish(fileKey, 'done');
}

/** Waits until everything has been done to every file. */
const processed = () =>
  vi.waitFor(
    async () => {
      const files = Object.values((await stage.core.results.load('S1'))?.files ?? {});
      expect(files.map((file) => file.processed)).toEqual(files.map(() => true));
    },
    { timeout: 50_000, interval: 50 },
  );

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
