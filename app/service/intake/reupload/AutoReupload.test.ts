import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { utcStamp } from '../../../shared/intake/localTime.ts';
import { intakeFolderRef } from '../../../shared/intake/orderInfo.ts';
import { config } from '../../../shared/mediator/Config.ts';
import { WebServiceStandIn } from '../../../testing/WebServiceStandIn.ts';
import { intakeStage } from '../intakeStage.ts';
import { intakeRecordPath, saveIntakeInspectRecord } from '../records/inspectRecord.ts';
import { InspectSummaries } from '../summary/InspectSummaries.ts';
import { AutoReupload } from './AutoReupload.ts';
import { postReuploadApi } from './postReuploadApi.ts';

config.reportRetryMs = [];
const web = new WebServiceStandIn();
beforeAll(async () => {
  await web.open();
  config.intakeInspectUrl = `${web.origin}/bridge/api/intake_inspect/`;
  config.intakeReuploadUrl = `${web.origin}/bridge/api/intake_reupload_request/`;
});
afterAll(() => web.close());

const damaged = { code: 'open_failed', level: 'danger', engine: 'mupdf', error: 'broken' };
const damagedWithin = { code: 'page_load_failed', level: 'danger', pages: [1], cause: 'content' };

/** One run of the application; the next one finds what it has saved. */
function start() {
  const { core, bus } = intakeStage();
  bus.addObserver('GetQkIdentity', null, () => ({ qk_id: 'a'.repeat(32) }));
  const summaries = new InspectSummaries(core, async () => null);
  return {
    core,
    summaries,
    reupload: new AutoReupload(core, summaries, postReuploadApi, { settleMs: 20, tickMs: 300 }),
  };
}

let application: ReturnType<typeof start>;
let submitId: string;
let count = 0;
beforeEach(() => {
  config.webStallMs = 10_000;
  application = start();
  submitId = `submit-${++count}`;
  web.requests.length = 0;
  web.intakeFiles.length = 0;
});

interface Upload {
  submitted_at?: string;
  findings?: object[];
  channel?: 'order' | 'pin';
}

/** A customer's upload, which the web service knows from now on; it can arrive and be inspected. */
function upload(name: string, { submitted_at = utcStamp(Date.now()), findings = [damaged], channel }: Upload = {}) {
  const content_code = `${submitId}-${name}`;
  web.addIntakeFile('', { submit_id: submitId, content_code, submitted_at });
  const intake = { ...intakeFolderRef('', submitted_at, null, submitId), order_product_option: '' };
  const about = { file: `${name}.pdf`, folder: '/in', intake, contentCode: content_code };
  return {
    content_code,
    async arrive() {
      const { core, summaries } = application;
      const fileKey = core.jobs.add('download', about);
      core.jobs.finish(fileKey, 'done');
      const recordPath = intakeRecordPath(content_code, '', new Date());
      await saveIntakeInspectRecord(core, {
        ...{ pdfPath: `/in/${name}.pdf`, fileName: `${name}.pdf`, targetDir: '/in', productLabel: '' },
        ...{ contentCode: content_code, submitId, isOrder: channel !== 'pin', at: new Date(), recordPath },
        result: { ok: true, verdict: findings.length ? 'danger' : 'ok', findings },
      });
      await core.results.markProcessed({ ...about, fileKey }, recordPath);
      return summaries.send(recordPath);
    },
  };
}

const status = async () => (await application.core.results.load(submitId))?.autoReupload;
const becomes = (expected: object) => vi.waitFor(async () => expect(await status()).toMatchObject(expected));
const asked = () => web.requests.flatMap(({ body }) => (body['action'] === 'auto_send' ? [body['content_codes']] : []));

test('the customer is asked once for all files that are no good, when the last one is done', async () => {
  const [broken, mendable, sound, late] = [
    upload('broken'),
    upload('mendable', { findings: [damagedWithin] }),
    upload('sound', { findings: [] }),
    upload('late', { findings: [damagedWithin, damaged] }),
  ];
  await broken.arrive();
  await mendable.arrive();
  await sound.arrive();
  await becomes({ state: 'waiting', code: 'incomplete', missing: 1 });
  expect(asked()).toEqual([]);

  // What goes on with outline copies changes nothing in that.
  await application.reupload.run(submitId);
  const questions = web.requests.length;
  await application.core.results.patchJob(submitId, 'broken.pdf', 'outline', { state: 'running' });
  await application.reupload.run(submitId);
  expect(web.requests).toHaveLength(questions);

  const skipped = [{ content_code: late.content_code, reason: 'notified' }];
  web.answerNext('auto_send', 200, { ok: true, code: 'sent', sent: [broken.content_code], skipped });
  await late.arrive();
  const requested = [broken.content_code, late.content_code];
  await becomes({ state: 'done', code: 'sent', requested, sent: [broken.content_code], skipped });

  await upload('more').arrive();
  application = start();
  await application.reupload.startupScan();
  expect(asked()).toEqual([requested]);
});

test.each<[string, Upload, object | undefined]>([
  ['a sound file', { findings: [] }, undefined],
  ['a file that this computer has lost', { findings: [{ ...damaged, error: '파일 없음' }] }, undefined],
  ['a file of a client with a PIN', { channel: 'pin' }, undefined],
  ['a file of three days ago', { submitted_at: utcStamp(Date.now() - 49 * 3_600_000) }, { code: 'stale' }],
])('nobody is asked for %s', async (_, facts, expected) => {
  await upload('a', facts).arrive();
  await application.reupload.run(submitId);
  expect(await status()).toEqual(expected && expect.objectContaining(expected));
  expect(web.requests.map(({ body }) => body['action'])).not.toContain('submit_codes');
});

test.each<[string, Parameters<WebServiceStandIn['answerNext']>, object]>([
  ['does not know the question', ['submit_codes', 400, { error: 'Invalid action' }], { state: 'unsupported' }],
  ['does not know the request', ['auto_send', 400, { error: 'Invalid action' }], { code: 'auto_send' }],
  ['does not know the submission', ['submit_codes', 200, { ok: false }], { state: 'skipped', code: 'not_found' }],
  ['refuses', ['auto_send', 403], { state: 'error', code: 'http_403' }],
])('a web service that %s is not asked again', async (_, answer, expected) => {
  web.answerNext(...answer);
  await upload('a').arrive();
  await becomes(expected);
  const before = web.requests.length;
  await application.reupload.startupScan();
  expect(web.requests).toHaveLength(before);
});

test.each([
  ['silence', 'network'],
  [503, 'http_503'],
] as const)('after %s it is asked once more, at the next start', async (answer, code) => {
  config.webStallMs = 500;
  const { content_code, arrive } = upload('a');
  web.answerNext('auto_send', answer);
  await arrive();
  await becomes({ state: 'retry', code, attempts: 1, requested: [content_code] });
  await application.reupload.run(submitId);
  expect(asked()).toHaveLength(1);

  await application.core.results.flush();
  application = start();
  web.answerNext('auto_send', answer);
  await application.reupload.startupScan();
  expect(await status()).toMatchObject({ state: 'error', code, attempts: 2 });
});

test('the web service hears first what is wrong with a file, then that the customer should send it again', async () => {
  web.answerNext('intake_inspect', 503);
  const { arrive } = upload('a');
  await arrive();
  await becomes({ state: 'waiting', code: 'summary_pending' });
  expect(asked()).toEqual([]);

  await becomes({ state: 'done' });
  expect(asked()).toHaveLength(1);
});

test('a file whose findings the web service has refused is not asked for', async () => {
  web.answerNext('intake_inspect', 413);
  await upload('a').arrive();
  await application.reupload.run(submitId);
  // It may have been judged before the web service had answered, too: then it has waited for that.
  expect([undefined, 'skipped']).toContain((await status())?.state);
  expect(asked()).toEqual([]);
});
