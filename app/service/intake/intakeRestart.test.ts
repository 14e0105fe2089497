import type { ChildProcess } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { dirname, join, relative } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { afterAll, expect, test, vi } from 'vitest';
import { makePdf } from '../../../engine/testing/makePdf.ts';
import { runtime } from '../../node/runtime.ts';
import { intakeRow } from '../../shared/intake/orderRow.ts';
import type { FileFault } from '../../testing/servedFile.ts';
import { WebServiceStandIn } from '../../testing/WebServiceStandIn.ts';
import { ServiceMediator } from '../base/ServiceMediator.ts';
import { startIntakeProcess } from './intakeProcess.ts';
import { R2Service } from './R2Service.ts';

const savePath = join(runtime().userDataDir, 'intake');
const web = new WebServiceStandIn();
let application: ChildProcess;

async function startApplication(): Promise<void> {
  const connections = web.heard('QK.IDENTITY').length;
  application = startIntakeProcess(
    { QK_WEB_SERVICE: web.setting, TZ: 'Asia/Seoul' },
    { savePath, doubira: true },
    { intakeRetryMs: [20, 20, 20], reportRetryMs: [20, 20], webStallMs: 1000, remoteReconnectMs: 50 },
  );
  await vi.waitFor(() => expect(web.heard('QK.IDENTITY').length).toBeGreaterThan(connections));
}

async function endApplication(how: 'SIGTERM' | 'SIGKILL'): Promise<void> {
  application.kill(how);
  await once(application, 'exit');
  await pause(50); // What it has sent may still arrive.
}

afterAll(async () => {
  application.kill('SIGKILL');
  await web.close();
});

/** What a line can do to a file: each is sound again after these. */
const faults: FileFault[][] = [
  [],
  ['cut'],
  ['gzip'],
  ['cut', 'wrongRange'],
  ['unavailable', 'noLength'],
  ['cut', 'ignoresRange'],
  ['cut', 'refusesRange'],
  ['cut', 'noContentRange', 'cut'],
];

interface Submission {
  announcement: ReturnType<WebServiceStandIn['addIntakeFile']>;
  content: string;
  /** Where its file has to lie, and what note beside it. */
  path: string;
  memo: string;
}

/** Results are kept for some months only. In Seoul it is 5:30 in the morning after. */
const day = new Date().toISOString().slice(0, 10);
const dayInSeoul = new Date(Date.parse(day) + 86_400_000).toISOString().slice(0, 10).replaceAll('-', '/');

let count = 0;
/** Every third is of a client with a PIN. */
function submit(content = randomBytes(20_000), type = 'png'): Submission {
  const number = String(++count).padStart(3, '0');
  const second = String(count % 60).padStart(2, '0');
  const isClient = count % 3 === 0;
  const announcement = web.addIntakeFile(
    web.serveFile(
      `upload-${number}`,
      content,
      ...faults[count % faults.length]!,
      ...(count % 40 ? [] : ['stalled' as const]),
    ),
    {
      submit_id: `submit-${number}`,
      file_name: `시안 ${number}.${type}`,
      submitted_at: `${day} 20:30:${second}`,
      memo: `메모 ${number}`,
      ...(isClient && { client_label: `거래처 ${number}`, order_name: '', order_tel4: '' }),
      ...(isClient && { order_buyer_name: '', order_buyer_tel: '', order_recv_name: '', order_recv_tel: '' }),
      ...(!isClient && { order_name: `김하나 ${number}`, order_buyer_tel: `010-1234-0${number}` }),
    },
  );
  const folder = isClient
    ? `${dayInSeoul}/거래처 ${number}/05_30_${second}`
    : `${dayInSeoul}/Sticker/김하나 ${number} (010-1234-0${number})`;
  return {
    announcement,
    content: content.toString('latin1'),
    path: `${folder}/${isClient ? '' : `김하나 ${number}_0${number}_`}시안 ${number}.${type}`,
    memo: `${folder}/_memo_0530${second}.txt`,
  };
}

/** Every file below the save folder, by its path. */
function files(): Map<string, string> {
  if (!existsSync(savePath)) return new Map();
  const entries = readdirSync(savePath, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile());
  const paths = entries.map(({ parentPath, name }) => join(parentPath, name));
  return new Map(paths.map((path) => [relative(savePath, path).replaceAll('\\', '/'), readFileSync(path, 'latin1')]));
}

const isDone = ({ announcement }: Submission) => web.isFetched(announcement);

test('a hundred submissions arrive whole, though every line breaks and the application is killed three times', async () => {
  await web.open();
  const submissions: Submission[] = [];
  for (const least of [5, 35, 60, 100]) {
    for (let missed = 0; missed < 12; missed++) submissions.push(submit());
    for (const status of [503, 429, 500]) web.answerNext('intake_status', status);
    if (least === 60) web.answerNext('intake_pending', 503);
    await startApplication();
    for (let pushed = 0; pushed < 13; pushed++) {
      const submission = submit();
      submissions.push(submission);
      for (let times = pushed % 3; times >= 0; times--) web.announceIntakeFile(submission.announcement);
    }
    if (least === 60) web.disconnect(); // When it comes back, it asks for what it has missed.
    await vi.waitFor(() => expect(submissions.filter(isDone).length).toBeGreaterThanOrEqual(least), { interval: 5 });
    if (least === 100) break;
    await endApplication('SIGKILL');
  }

  const there = files();
  expect([...there.keys()].sort()).toEqual(submissions.flatMap(({ path, memo }) => [path, memo]).sort());
  for (const { path, content } of submissions) expect(there.get(path) === content, path).toBe(true);

  // Its cover sheet is made after whatever else there was to do.
  const pdf = makePdf(join(runtime().userDataDir, 'design.pdf'), { size: [200, 100] });
  const last = submit(readFileSync(pdf), 'pdf');
  web.announceIntakeFile(last.announcement);
  const printed = last.path.replace('.pdf', '_1p.pdf');
  const sheet = `${dirname(last.path)}/도비라_김하나 101-0101.pdf`;
  await vi.waitFor(() => expect([...files().keys()]).toEqual(expect.arrayContaining([printed, sheet, last.memo])));
  expect([...files().keys()].filter((path) => path.includes('도비라'))).toHaveLength(1);

  await endApplication('SIGTERM');
  const intake = new R2Service({ serviceMediator: new ServiceMediator() }, () => undefined);
  const results = await intake.getIntakeResultSummaries(submissions.map(({ announcement }) => intakeRow(announcement)));
  for (const [index, { status }] of results.entries()) expect(status, submissions[index]!.path).toBe('done');
});
