/*
 * Runs downloads, status reports and a plain post against one test server that can be told to
 * misbehave. The server and the changed config are shared by all the tests, so those that count
 * requests empty the server's record first. A download is judged by the bytes on disk and by which
 * requests asked for a range.
 */
import { randomBytes } from 'node:crypto';
import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { runtime } from '../../../node/runtime.ts';
import { config } from '../../../shared/mediator/Config.ts';
import type { FileFault } from '../../../testing/servedFile.ts';
import { WebServiceStandIn } from '../../../testing/WebServiceStandIn.ts';
import { ServiceMediator } from '../../base/ServiceMediator.ts';
import { postRecord } from '../webRequest.ts';
import { downloadWithResume } from './downloadWithResume.ts';
import { reportIntakeStatus } from './reportIntakeStatus.ts';

config.webStallMs = 2000;
// Two pauses allow three attempts at most, which is why three answers of 500 use them up below.
config.reportRetryMs = [5, 10];
const web = new WebServiceStandIn();
beforeAll(async () => {
  await web.open();
  config.intakeStatusUrl = `${web.origin}/bridge/api/intake_status/`;
});
afterAll(() => web.close());

/**
 * Random bytes, so that a piece written twice or in the wrong place can't go unnoticed.
 */
const content = randomBytes(300_000);
const half = content.length / 2;

/** What is asked for with each request: the whole file, or the rest of it. */
test.each<{ faults: FileFault[]; present?: number; asked: ('whole' | 'rest')[] }>([
  { faults: ['cut'], asked: ['whole', 'rest'] },
  { faults: ['stalled', 'unavailable', 'cut'], asked: ['whole', 'rest', 'rest', 'rest'] },
  { faults: ['page', 'cut', 'page'], asked: ['whole', 'whole', 'rest', 'whole'] },
  { faults: ['noLength'], asked: ['whole'] },
  { faults: ['gzip'], asked: ['whole'] },
  { faults: ['ignoresRange'], present: half, asked: ['rest'] },
  { faults: ['wrongRange'], present: half, asked: ['rest', 'whole'] },
  { faults: ['noContentRange', 'cut'], present: half, asked: ['rest', 'whole', 'rest'] },
  { faults: ['gzip'], present: half, asked: ['rest', 'whole'] },
  { faults: [], present: content.length, asked: ['rest', 'whole'] },
])('a file arrives byte for byte: $faults with $present bytes there', async ({ faults, present, asked }) => {
  const path = join(mkdtempSync(join(runtime().userDataDir, 'transfer-')), 'file.part');
  if (present) writeFileSync(path, content.subarray(0, present));
  // Only these faults make a call fail. The others are settled within one call: with half the file
  // there, a wrong range gives 'rest', then the file is removed and fetched 'whole'.
  const breaks = faults.filter((fault) => ['cut', 'stalled', 'unavailable', 'page'].includes(fault));
  const address = web.serveFile('design.pdf', content, ...faults);
  web.downloads.length = 0;
  // Each call takes up the file that the one before left. With 'page', 'cut', 'page' three calls
  // fail and the fourth succeeds: a page is removed, so the next asks for the whole, while a cut
  // leaves a beginning to go on from.
  for (const _ of breaks) await expect(downloadWithResume(address, path)).rejects.toThrow();
  await downloadWithResume(address, path);

  expect(readFileSync(path).equals(content)).toBe(true);
  expect(web.downloads.map(({ range }) => (range ? 'rest' : 'whole'))).toEqual(asked);
});

test.runIf(process.platform === 'linux')('a full disk ends the attempt', async () => {
  const address = web.serveFile('large.pdf', Buffer.alloc(20_000_000));
  // This device refuses every write for lack of space. The content is far larger than the
  // write-ahead buffer, so the download would wait for a drain that never comes if it didn't watch
  // for the stream's failure too.
  await expect(downloadWithResume(address, '/dev/full')).rejects.toThrow('ENOSPC');
});

test('an address that is none is not told: a signed one is secret', async () => {
  const failure = await downloadWithResume('secret', join(runtime().userDataDir, 'none.part')).catch(String);
  // Matches only when the word occurs nowhere in the message. Had the download succeeded, there
  // would be no string and the test would fail as well.
  expect(failure).toMatch(/^((?!secret).)+$/);
});

test.each([
  { statuses: [503, 429], attempts: 3 },
  { statuses: [500, 500, 500], attempts: 3 },
  { statuses: [404], attempts: 1 },
  { statuses: [200], page: '\n<!doctype html>Back soon', attempts: 2 },
])('the state of a file is told $attempts times after $statuses $page', async ({ statuses, page, attempts }) => {
  const bus = new ServiceMediator();
  bus.addObserver('GetQkIdentity', null, () => ({ qk_id: 'shop' }));
  const logger = { log: vi.fn(), info: vi.fn(), warn: vi.fn(), error: vi.fn() };
  web.requests.length = 0;
  for (const status of statuses) web.answerNext('intake_status', status, page);
  const isKnown = await reportIntakeStatus({ mediator: bus, logger }, 'content-1', 'done', null);
  // True only if an attempt was left after the prepared answers: 3 > 2 for 503 and 429, but not 1
  // > 1 for 404, which isn't repeated. A page with status 200 doesn't count as an answer.
  expect(isKnown).toBe(attempts > statuses.length);
  const report = { qk_id: 'shop', content_code: 'content-1', status: 'done' };
  expect(web.requests.map(({ body }) => body)).toEqual(Array(attempts).fill(report));
});

test('an answer without end is given up', async () => {
  const endless = Buffer.alloc(70 * 1024 ** 2, ' ');
  await expect(postRecord(web.serveFile('answer', endless), {})).rejects.toThrow('too long');
});
