import { randomBytes } from 'node:crypto';
import { EventEmitter, once } from 'node:events';
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { originalsPolicy } from '../../../shared/intake/originals.ts';
import { config } from '../../../shared/mediator/Config.ts';
import type { FileFault } from '../../../testing/servedFile.ts';
import { WebServiceStandIn } from '../../../testing/WebServiceStandIn.ts';
import { CustomerFolders } from '../folders/CustomerFolders.ts';
import { intakeStage } from '../intakeStage.ts';
import type { ReceivedFile } from '../steps.ts';
import { CustomerDownloads } from './CustomerDownloads.ts';

config.intakeRetryMs = [5, 5, 5];

let web: WebServiceStandIn;
let stage: ReturnType<typeof intakeStage>;
let downloads: CustomerDownloads;
let received: ReceivedFile[];
beforeEach(async () => {
  web = await new WebServiceStandIn().open();
  config.intakeStatusUrl = `${web.origin}/bridge/api/intake_status/`;
  config.intakePendingUrl = `${web.origin}/bridge/api/intake_pending/`;
  stage = intakeStage();
  await stage.set({});
  stage.bus.addObserver('GetQkIdentity', null, () => ({ qk_id: 'shop' }));
  received = [];
  config.intakeMaxConcurrent = 2;
  start();
});
afterEach(() => web.close());

function start() {
  downloads = new CustomerDownloads(stage.core, new CustomerFolders(stage.core, async () => null), {
    originalsPolicy: async (baseDir) => originalsPolicy(await stage.core.settings(), baseDir),
    receive: (file) => void received.push(file),
  });
}

async function fetchMissed(): Promise<number> {
  const { listed, fetched } = await downloads.checkPending();
  await fetched;
  return listed;
}

/** Each file below the base folder with its content. */
function files(): Record<string, string> {
  const paths = readdirSync(stage.base, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile());
  return Object.fromEntries(
    paths.map(({ name, parentPath }) => [name, readFileSync(join(parentPath, name), 'latin1')]),
  );
}

const reports = (code: unknown) =>
  web.requests.filter(({ body }) => body['content_code'] === code).map(({ body }) => body['status']);

test('a file that is announced several times before it is there comes once', async () => {
  const content = randomBytes(200_000);
  const file = web.addIntakeFile(web.serveFile('a', content, 'cut', 'cut'), { file_name: 'cover.pdf' });
  const other = web.addIntakeFile(web.serveFile('b', content, 'cut'), { file_name: 'cover.pdf' });
  // The last ones find no slot before the first have ended.
  const all = [file, file, other, file, other].map((each) => downloads.receive(each));
  await Promise.all([...all, fetchMissed()]);

  const text = content.toString('latin1');
  expect(files()).toEqual({ '김하나_1234_cover.pdf': text, '김하나_1234_cover (1).pdf': text });
  expect(reports(file['content_code']).indexOf('done')).toBe(reports(file['content_code']).length - 1);
  expect(received.map(({ ref }) => ref.file).sort()).toEqual(Object.keys(files()).sort());

  await downloads.receive(file);
  expect(Object.keys(files())).toHaveLength(3);
});

test('a customer’s note is written even if its folder comes back only just before the file gets its place', async () => {
  vi.spyOn(stage.core, 'withMoveLock').mockRejectedValueOnce(new Error('ENOENT'));
  await downloads.receive(web.addIntakeFile(web.serveFile('a', Buffer.from('a')), { memo: 'matt' }));
  expect(Object.values(files()).sort()).toEqual(['a', expect.stringContaining('matt')]);
});

test('files without an id are told apart, though their names have no letter that a key can have', async () => {
  const names = ['가나다.pdf', '라마바.pdf'];
  const facts = { content_code: undefined, key: undefined };
  const announced = names.map((name) =>
    web.addIntakeFile(web.serveFile(name, Buffer.from(name)), { ...facts, file_name: name }),
  );
  await Promise.all(announced.map((file) => downloads.receive(file)));
  expect(
    Object.values(files())
      .map((text) => Buffer.from(text, 'latin1').toString())
      .sort(),
  ).toEqual(names);
});

test('the whole list is known before its first file is fetched; one that fails is fetched with the next list', async () => {
  const broken = Array(4).fill('unavailable' as const);
  for (const name of ['a', 'b', 'c']) {
    const address = web.serveFile(name, Buffer.from(name), ...(name === 'b' ? broken : []));
    web.addIntakeFile(address, { file_name: `${name}.pdf` });
  }
  const states: string[][] = [];
  stage.bus.addObserver('IntakeJobStatus', null, ({ jobs }) => void states.push(jobs.map(({ state }) => state)));

  expect(await fetchMissed()).toBe(3);
  expect(Object.keys(files())).toHaveLength(2);
  await vi.waitFor(() => expect(states.at(-1)).toEqual(['done', 'failed', 'done']));
  expect(states.find((jobs) => jobs.includes('running'))).toEqual(['running', 'queued', 'queued']);
  expect(reports('content-2')).toEqual(['downloading', 'failed']);

  expect(await fetchMissed()).toBe(1);
  expect(Object.values(files()).sort()).toEqual(['a', 'b', 'c']);
  await vi.waitFor(() => expect(states.at(-1)).toEqual(['done', 'done', 'done']));
  expect(await fetchMissed()).toBe(0);
});

test('a missed file whose line hangs holds up no others, and each gets the name that it would have got', async () => {
  const add = (name: string, content: string, ...faults: FileFault[]) =>
    web.addIntakeFile(web.serveFile(content, Buffer.from(content), ...faults), { file_name: name });
  const hanging = add('0.pdf', 'late', 'stalled');
  add('twice.pdf', 'first', 'cut', 'cut');
  add('twice.pdf', 'second');
  for (const number of [3, 4, 5, 6, 7, 8, 9]) add(`${number}.pdf`, `${number}`);
  config.webStallMs = 3000;
  config.intakeMaxConcurrent = 4;
  start();
  const missed = fetchMissed();
  await vi.waitFor(() => expect(Object.keys(files())).toHaveLength(9));
  expect(files()).toMatchObject({ '김하나_1234_twice.pdf': 'first', '김하나_1234_twice (1).pdf': 'second' });
  expect(web.isFetched(hanging)).toBe(false);
  expect(await missed).toBe(10);
  expect(files()).toMatchObject({ '김하나_1234_0.pdf': 'late' });
});

test('what is missed while a large file is on its way comes beside it, and nothing comes twice', async () => {
  config.webStallMs = 2000;
  config.intakeMaxConcurrent = 4;
  start();
  const large = web.addIntakeFile(web.serveFile('a', Buffer.from('large'), 'stalled'), { file_name: 'a.pdf' });
  const { fetched } = await downloads.checkPending();
  await vi.waitFor(() => expect(web.downloads).toHaveLength(1));
  const small = web.addIntakeFile(web.serveFile('b', Buffer.from('small')), { file_name: 'b.pdf' });
  expect(await fetchMissed()).toBe(2);
  expect([large, small].map((file) => web.isFetched(file))).toEqual([false, true]);
  await fetched;
  expect(Object.values(files()).sort()).toEqual(['large', 'small']);
});

test('a list that was made before the web service knew of a file does not bring it again', async () => {
  const file = web.addIntakeFile(web.serveFile('a', Buffer.from('a')), { file_name: 'a.pdf' });
  const go = new EventEmitter();
  web.answerNext('intake_status', 200);
  web.answerNext('intake_status', 200, {}, once(go, 'told'));
  web.answerNext('intake_pending', 200, { files: [file] }, once(go, 'listed'));
  const delivery = downloads.receive(file);
  await vi.waitFor(() => expect(reports(file['content_code'])).toEqual(['downloading', 'done']));
  const missed = fetchMissed();
  await vi.waitFor(() => expect(web.requests).toHaveLength(3));
  go.emit('told');
  await delivery;
  go.emit('listed');
  await missed;
  expect(Object.values(files())).toEqual(['a']);
});

test('what keeps a file from coming is said without the words of the system', async () => {
  const file = web.addIntakeFile(web.serveFile('a', Buffer.from('a'), ...Array(4).fill('unavailable')));
  await downloads.receive(file);
  stage.put({ blocked: 'a file' });
  await stage.set({ savePath: join(stage.base, 'blocked') });
  await downloads.receive(web.addIntakeFile(web.serveFile('b', Buffer.from('b'))));
  const reasons = stage.core.jobs.jobsWhere(() => true).map(({ summary }) => summary?.['reason']);
  expect(reasons).toEqual(['not_fetched', 'ENOTDIR']);
});

test('a file does not come again and again while the web service can’t be told that it is here', async () => {
  const file = web.addIntakeFile(web.serveFile('a', Buffer.from('a')), { file_name: 'a.pdf' });
  const nameless = web.addIntakeFile(web.serveFile('b', Buffer.from('b')), { file_name: 'b.pdf', content_code: null });
  for (const _ of ['downloading', 'done', 'done']) web.answerNext('intake_status', 400);
  for (let lists = 0; lists < 3; lists++) await fetchMissed();
  expect(Object.values(files()).sort()).toEqual(['a', 'b']);
  expect(web.isFetched(file)).toBe(true);

  await downloads.receive(nameless); // Somebody wants it once more.
  expect(Object.values(files()).sort()).toEqual(['a', 'b', 'b']);
});
