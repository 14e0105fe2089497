import { readFileSync } from 'node:fs';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { config } from '../../../shared/mediator/Config.ts';
import { WebServiceStandIn } from '../../../testing/WebServiceStandIn.ts';
import { intakeStage } from '../intakeStage.ts';
import { intakeRecordPath, saveIntakeInspectRecord } from '../records/inspectRecord.ts';
import { InspectSummaries } from './InspectSummaries.ts';

config.reportRetryMs = [5, 10];
const web = new WebServiceStandIn();
const stage = intakeStage();
stage.bus.addObserver('GetQkIdentity', null, () => ({ qk_id: 'a'.repeat(32) }));
const summaries = new InspectSummaries(stage.core, async () => stage.base);

beforeAll(async () => {
  await web.open();
  config.intakeInspectUrl = `${web.origin}/bridge/api/intake_inspect/`;
});
afterAll(() => web.close());
beforeEach(() => {
  web.requests.length = 0;
});

async function inspected(contentCode: string, at = new Date()): Promise<string> {
  const recordPath = intakeRecordPath(contentCode, '', at);
  const file = { pdfPath: '/in/a.pdf', fileName: 'a.pdf', targetDir: '/in', submitId: 's1', productLabel: '' };
  await saveIntakeInspectRecord(stage.core, {
    ...file,
    contentCode,
    isOrder: true,
    result: { ok: true },
    at,
    recordPath,
  });
  return recordPath;
}

const serverOf = (recordPath: string) => JSON.parse(readFileSync(recordPath, 'utf8')).server;
const sentCodes = () => web.requests.map(({ body }) => [body['content_code'], body['resend_reason']]);

test('a summary is sent once, and once more for all who ask while it is on its way', async () => {
  const path = await inspected('busy');
  const results = ['live', 'outline', 'print_copy'].map((reason) => summaries.send(path, reason as 'live'));

  expect(await Promise.all(results)).toEqual(['sent', 'sent', 'sent']);
  expect(sentCodes()).toEqual([
    ['busy', undefined],
    ['busy', 'print_copy'],
  ]);
  expect(serverOf(path)).toEqual({ sent_at: expect.any(String), attempts: 2, last_error: null });
});

test('what did not arrive is sent after the next start, with the reason that it had', async () => {
  const [known, unknown, refused] = [await inspected('known'), await inspected('unknown'), await inspected('refused')];
  const old = await inspected('old', new Date(Date.now() - 31 * 86_400_000));
  await summaries.send(known);
  const fail = (status: number, times = 1) => {
    for (let time = 0; time < times; time++) web.answerNext('intake_inspect', status);
  };
  fail(503, 3);
  await summaries.send(known, 'print_copy');
  fail(404);
  await summaries.send(unknown);
  fail(413);
  await summaries.send(refused);
  expect(serverOf(known)).toMatchObject({
    sent_at: expect.any(String),
    resend_pending: 'print_copy',
    last_error: 'http_503',
  });
  expect(serverOf(unknown)).toBeUndefined();
  expect(serverOf(refused)).toMatchObject({ sent_at: null, last_error: 'http_413' });

  web.requests.length = 0;
  await summaries.resendPending(0);
  expect(sentCodes()).toEqual([
    ['known', 'print_copy'],
    ['unknown', undefined],
  ]);
  expect(serverOf(known)).not.toHaveProperty('resend_pending');
  expect(serverOf(old)).toBeUndefined();
});

test('what did not arrive while the line was down is sent once when it is back', async () => {
  const [late, refused] = [await inspected('late'), await inspected('refused for good')];
  for (const status of [503, 503, 503, 413]) web.answerNext('intake_inspect', status);
  expect([await summaries.send(late), await summaries.send(refused)]).toEqual(['failed', 'failed']);

  web.requests.length = 0;
  for (const _ of [1, 2]) await summaries.resendUndelivered(0);
  expect(sentCodes()).toEqual([['late', undefined]]);
});

test('the outcome of an earlier inspection is not written into a newer one', async () => {
  const path = await inspected('again', new Date(Date.now() - 1));
  const inspectedMeanwhile = new InspectSummaries(stage.core, async () => {
    await inspected('again');
    return stage.base;
  });
  expect(await inspectedMeanwhile.send(path)).toBe('sent');
  expect(serverOf(path)).toBeUndefined();
});
