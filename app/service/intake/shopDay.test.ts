import type { ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import * as mupdf from 'mupdf';
import { afterAll, expect, test, vi } from 'vitest';
import { koreanPdf } from '../../../engine/testing/koreanPdf.ts';
import { makeZip } from '../../../engine/testing/makeZip.ts';
import { SmallPdf } from '../../../engine/testing/SmallPdf.ts';
import { runtime } from '../../node/runtime.ts';
import { utcStamp } from '../../shared/intake/localTime.ts';
import { intakeRow } from '../../shared/intake/orderRow.ts';
import { WebServiceStandIn } from '../../testing/WebServiceStandIn.ts';
import { askIntakeProcess, startIntakeProcess } from './intakeProcess.ts';
import { INSPECT_REPORT_NAME } from './report/inspectReport.ts';

const inUserData = (name: string) => join(runtime().userDataDir, name);
const savePath = inUserData('customers');
const printCopyPath = inUserData('print');
const imposePath = inUserData('impose');
const outlinePath = inUserData('outlines');

const web = new WebServiceStandIn();
let application: ChildProcess;
afterAll(async () => {
  application.kill('SIGKILL');
  await web.close();
});

/** Of what is copied to imposition, only the beginning finds room. */
const fullDisk = `
  import fs from 'node:fs';
  import { syncBuiltinESMExports } from 'node:module';
  const copy = fs.promises.copyFile;
  fs.promises.copyFile = async (from, to, mode) => {
    if (!to.startsWith(${JSON.stringify(imposePath)})) return copy(from, to, mode);
    fs.writeFileSync(to, fs.readFileSync(from).subarray(0, 100));
    throw Object.assign(new Error('ENOSPC: no space left on device'), { code: 'ENOSPC' });
  };
  syncBuiltinESMExports();`;

async function startApplication(env: NodeJS.ProcessEnv = {}): Promise<void> {
  const connections = web.heard('QK.IDENTITY').length;
  const folders = { savePath, printCopyPath, imposePath, outlinePath };
  const wanted = { imposeSend: true, outlineCopy: true };
  application = startIntakeProcess({ QK_WEB_SERVICE: web.setting, ...env }, { ...folders, ...wanted });
  await vi.waitFor(() => expect(web.heard('QK.IDENTITY').length).toBeGreaterThan(connections));
}

async function killApplication(): Promise<void> {
  application.kill('SIGKILL');
  await once(application, 'exit');
}

function pdf(pages: number): Uint8Array {
  const file = new SmallPdf();
  for (let page = 0; page < pages; page++) file.page();
  return file.bytes();
}

function restricted(bytes: Uint8Array): Uint8Array {
  const saved = new mupdf.PDFDocument(bytes).saveToBuffer('encrypt=aes-256,owner-password=x,permissions=0');
  return saved.asUint8Array().slice();
}

const archive = makeZip(inUserData('archive.zip'), [
  { name: '앞뒤.pdf', data: pdf(2) },
  { name: '메모.txt', data: 'a note' },
]);

interface Design {
  name: string;
  content: Uint8Array;
  /** What has to be printed of it. */
  printed?: string;
  isDamaged?: true;
  /** It has text, which can become outlines. */
  hasText?: true;
}

const documents: Design[] = [
  { name: '명함.pdf', content: koreanPdf('김하나 대표'), printed: '명함_1p.pdf', hasText: true },
  { name: '전단.pdf', content: restricted(pdf(1)), printed: '전단_1p_보정.pdf' },
  { name: '깨진 파일.pdf', content: pdf(2).subarray(0, 200), isDamaged: true },
  { name: '묶음.zip', content: readFileSync(archive), printed: '앞뒤_2p.pdf' },
];
/** What customers send, in turn: the engine takes its time for documents, so most are pictures. */
const designs = documents.flatMap((document, at) => {
  const pictures = ['로고.png', '사진.jpg', '시안.psd'].map((name) => `${at + 1}번 ${name}`);
  return [document, ...pictures.map((name): Design => ({ name, content: Buffer.from(name) }))];
});
const FILES_EACH = 5;
const customers = ['박서연', '이도윤', '최하준', '정지우', '강민서', '조은우', '윤채원', '장시우', '임다은', '한지호'];

interface Upload extends Design {
  announcement: ReturnType<WebServiceStandIn['addIntakeFile']>;
  /** Booklets go to imposition too. */
  isBooklet: boolean;
}

let count = 0;
function submit(customer: string): Upload[] {
  const number = customers.indexOf(customer);
  const isBooklet = number % 4 < 2;
  const [order_tel4, phone] = [`401${number}`, `010-2345-401${number}`];
  return Array.from({ length: FILES_EACH }, () => {
    const design = designs[count++ % designs.length]!;
    const announcement = web.addIntakeFile(web.serveFile(`upload-${count}`, design.content), {
      ...{ submit_id: `submit-${number}`, submitted_at: utcStamp(Date.now()), file_name: design.name },
      ...{ order_name: customer, order_tel4, order_product_label: isBooklet ? '중철 책자' : '스티커' },
      ...{ order_buyer_name: customer, order_buyer_tel: phone, order_recv_name: customer, order_recv_tel: phone },
    });
    const printed = design.printed && { printed: `${customer}_${order_tel4}_${design.printed}` };
    return { ...design, ...printed, announcement, isBooklet };
  });
}

const codesOf = (uploads: readonly Upload[]) => uploads.map(({ announcement }) => announcement['content_code']);
const damaged = (uploads: readonly Upload[]) => codesOf(uploads.filter(({ isDamaged }) => isDamaged));
const inspected = (uploads: readonly Upload[]) => codesOf(uploads.filter(({ name }) => /\.(pdf|zip)$/.test(name)));

/** The files of whose inspection the web service was told, and those that customers were asked to send again. */
const told = () =>
  web.requests.filter(({ path }) => path.includes('intake_inspect')).map(({ body }) => body['content_code']);
const asked = () => web.requests.flatMap(({ body }) => (body['action'] === 'auto_send' ? body['content_codes'] : []));

/** Waits until everything has been done to these files that can be done. */
async function processed(uploads: readonly Upload[]): Promise<void> {
  const rows = uploads.map(({ announcement }) => intakeRow(announcement));
  const check = async () => {
    const results = await askIntakeProcess(application, 'getIntakeResultSummaries', rows);
    expect(results.map(({ status }) => status)).toEqual(rows.map(() => 'done'));
    expect((await askIntakeProcess(application, 'intakeJobSnapshot')).active).toBe(false);
    expect(told()).toEqual(expect.arrayContaining(inspected(uploads)));
    expect(asked()).toEqual(expect.arrayContaining(damaged(uploads)));
  };
  await vi.waitFor(check);
}

/** Outline copies are made when there is nothing else to do, and not right after a start. */
async function outlined(): Promise<void> {
  await askIntakeProcess(application, 'applyOutlineSettings');
  const check = async () =>
    expect(await askIntakeProcess(application, 'intakeOutlineStatus')).toMatchObject({ active: false, queued: 0 });
  await vi.waitFor(check);
}

/** Every file below a folder but the reports, by its name alone. */
function filesBelow(folder: string): Map<string, Buffer> {
  const entries = readdirSync(folder, { recursive: true, withFileTypes: true }).filter(
    (entry) => entry.isFile() && !entry.name.startsWith(INSPECT_REPORT_NAME),
  );
  const files = new Map(entries.map(({ parentPath, name }) => [name, readFileSync(join(parentPath, name))]));
  expect(files.size).toBe(entries.length);
  return files;
}

test('a day in a shop: nothing is lost, nothing comes twice, and nobody learns who the customers are', async () => {
  await web.open();
  mkdirSync(imposePath);
  mkdirSync(outlinePath);
  const options = [process.env['NODE_OPTIONS'], `--import=data:text/javascript,${encodeURIComponent(fullDisk)}`];
  await startApplication({ NODE_OPTIONS: options.join(' ') });
  const morning = customers.slice(0, 4).flatMap(submit);
  for (const { announcement } of morning) web.announceIntakeFile(announcement);
  await processed(morning);
  expect(filesBelow(imposePath).size).toBe(0);
  await killApplication();

  // The web service names none of these again when they are here, and the application dies before it has looked at them.
  const missed = customers.slice(4, 7).flatMap(submit);
  await startApplication();
  const areHere = () => expect(missed.filter(({ announcement }) => !web.isFetched(announcement))).toEqual([]);
  await vi.waitFor(areHere, { interval: 10 });
  await killApplication();

  await startApplication();
  await processed(missed);
  // The share with the print folder is connected again, and the application dies in the middle of its first copies.
  mkdirSync(printCopyPath);
  void askIntakeProcess(application, 'retryPrintCopyNow');
  await vi.waitFor(() => expect(readdirSync(printCopyPath)).not.toEqual([]), { interval: 1 });
  await killApplication();

  await startApplication();
  const evening = customers.slice(7).flatMap(submit);
  for (const { announcement } of [...evening, ...evening]) web.announceIntakeFile(announcement);
  await askIntakeProcess(application, 'retryPrintCopyNow');
  await askIntakeProcess(application, 'retryImposeSendNow');
  await processed(evening);
  await outlined();

  const uploads = [...morning, ...missed, ...evening];
  expect(uploads).toHaveLength(50);
  const toPrint = uploads.filter(({ printed }) => printed);
  const received = filesBelow(savePath);
  const printed = filesBelow(printCopyPath);
  const imposed = filesBelow(imposePath);
  expect([...printed.keys()].sort()).toEqual(toPrint.map(({ printed }) => printed).sort());
  const booklets = toPrint.filter(({ isBooklet }) => isBooklet).map(({ printed }) => printed!);
  expect([...imposed.keys()].sort()).toEqual(booklets.flatMap((name) => [name, `${name}.qk.json`]).sort());
  const withText = toPrint.filter(({ hasText }) => hasText).map(({ printed }) => printed!);
  const outlines = withText.map((name) => name.replace('.pdf', '_아웃라인.pdf')).sort();
  await vi.waitFor(() => expect([...filesBelow(outlinePath).keys()].sort()).toEqual(outlines)); // The last comes.
  for (const [name, content] of [...printed, ...imposed]) {
    if (name.endsWith('.pdf')) expect(content.equals(received.get(name)!), name).toBe(true);
  }
  expect(uploads.filter(({ announcement }) => !web.isFetched(announcement))).toEqual([]);
  // An application that is killed before it has noted the answer asks once more; the web service knows.
  expect(new Set(asked())).toEqual(new Set(damaged(uploads)));

  const heard = JSON.stringify([web.requests, web.received]).normalize('NFC');
  const names = designs.map(({ name }) => name.replace(/\.\w+$/, ''));
  for (const secret of [...customers, ...names, '앞뒤', '2345-401', '2345401', runtime().userDataDir]) {
    expect(heard.includes(secret), secret).toBe(false);
  }
});
