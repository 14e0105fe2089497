import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { runtime } from '../../../node/runtime.ts';
import { PrintCopyQueue, type RetryOutcome } from './PrintCopyQueue.ts';

const MINUTE = 60_000;
const silent = { log() {}, info() {}, warn() {}, error() {} };

let base: string;
let out: string;
let now: number;
let destination: () => Promise<string>;
let outcomes: (RetryOutcome & { meta: unknown })[];
let queue: PrintCopyQueue;

beforeEach(() => {
  base = mkdtempSync(join(runtime().userDataDir, 'copies-'));
  out = join(base, 'print');
  now = Date.now();
  destination = async () => out;
  outcomes = [];
  queue = newQueue();
});

/** As after a restart. */
function newQueue(): PrintCopyQueue {
  const target = {
    ...{ folder: join(base, 'queue'), label: 'PrintCopyQueue', destination: () => destination() },
    detailsOf: ({ sidecar }: { sidecar?: object }) =>
      sidecar ? { sidecar: { ending: '.qk.json', record: sidecar } } : {},
    retried: ({ meta }: { meta: unknown }, outcome: RetryOutcome) => void outcomes.push({ ...outcome, meta }),
  };
  return new PrintCopyQueue(target, silent, () => now);
}

function order(name: string, content = name) {
  const src = join(base, name);
  writeFileSync(src, content);
  return { src, name, meta: { fileName: name } };
}

test('a copy takes the first name that is free, with what belongs to it', async () => {
  mkdirSync(out);
  for (const name of ['a.b.pdf', 'a.b (1).pdf.part', 'a.b (2).pdf.qk.json']) writeFileSync(join(out, name), 'there');
  const before = readdirSync(out);
  const copied = await queue.copyNow({ ...order('a.b.pdf'), sidecar: { kind: 'saddle' } });

  expect(copied).toEqual({ status: 'ok', name: 'a.b (3).pdf', dest: join(out, 'a.b (3).pdf') });
  expect(readFileSync(join(out, 'a.b (3).pdf'), 'utf8')).toBe('a.b.pdf');
  expect(JSON.parse(readFileSync(join(out, 'a.b (3).pdf.qk.json'), 'utf8'))).toEqual({ kind: 'saddle' });
  expect(readdirSync(out)).toHaveLength(before.length + 2);
});

test('what does not arrive is tried again, also after a restart, and comes once', async () => {
  expect(await queue.copyNow(order('a.pdf', 'old'))).toEqual({ status: 'failed', error: 'not_found', retry: true });
  expect(await queue.copyNow(order('a.pdf', 'new'))).toMatchObject({ status: 'failed' });
  expect(await queue.copyNow({ ...order('gone.pdf'), src: join(base, 'none') })).toMatchObject({ retry: false });
  expect(existsSync(out)).toBe(false);

  queue = newQueue();
  queue.start();
  expect(await queue.retryDue()).toBe(0);
  now += MINUTE;
  expect(await queue.retryDue()).toBe(1);
  mkdirSync(out);
  expect(await queue.retryDue()).toBe(0);
  expect(await queue.retryNow()).toBe(1);
  expect(outcomes.map(({ status, attempts, meta }) => [status, attempts, meta])).toEqual([
    ['failed', 2, { fileName: 'a.pdf' }],
    ['ok', 3, { fileName: 'a.pdf' }],
  ]);
  expect(readdirSync(out)).toEqual(['a.pdf']);
  expect(readFileSync(join(out, 'a.pdf'), 'utf8')).toBe('new');
  queue.stop();
});

test.each([
  ['half', 'a.pdf.part', 'a.'],
  ['whole', 'a.pdf', 'a.pdf'],
])('an application that was killed when a copy was there by %s goes on from that', async (_, left, content) => {
  await queue.copyNow({ ...order('a.pdf'), sidecar: {} });
  const list = join(base, 'queue/pending.json');
  const [item] = JSON.parse(readFileSync(list, 'utf8')).items;
  writeFileSync(list, JSON.stringify({ items: [{ ...item, begun: join(out, 'a.pdf') }] }));
  mkdirSync(out);
  for (const name of [left, 'a.pdf.qk.json']) writeFileSync(join(out, name), content);

  renameSync(out, `${out} away`); // After the restart, the share takes a while to be connected.
  queue = newQueue();
  queue.start();
  await queue.retryNow();
  renameSync(`${out} away`, out);
  await queue.retryNow();
  queue.stop();
  expect(outcomes).toMatchObject([{ error: 'not_found' }, { status: 'ok', name: 'a.pdf' }]);
  expect(readdirSync(out)).toEqual(['a.pdf', 'a.pdf.qk.json']);
  expect(readFileSync(join(out, 'a.pdf'), 'utf8')).toBe('a.pdf');
});

test('a copy that was announced comes once, though the application ends before it is made', async () => {
  mkdirSync(out);
  await queue.announce(order('a.pdf'));
  queue = newQueue();
  queue.start();
  await queue.retryNow();
  const again = await queue.announce(order('a.pdf'), { wasAnnounced: true });
  expect(await queue.deliver(again)).toEqual({ status: 'ok', name: 'a.pdf' });
  queue.stop();
  expect(outcomes).toMatchObject([{ status: 'ok', name: 'a.pdf', attempts: 1, meta: { fileName: 'a.pdf' } }]);
  expect(readdirSync(out)).toEqual(['a.pdf']);
});

test('a clock that was set back holds up no copy', async () => {
  await queue.copyNow(order('a.pdf'));
  mkdirSync(out);
  now -= 30 * 24 * 60 * MINUTE;
  queue = newQueue();
  queue.start();
  expect(await queue.retryDue()).toBe(1);
  queue.stop();
  expect(readdirSync(out)).toEqual(['a.pdf']);
});

test('a copy that arrives takes the place of an older one that waits', async () => {
  await queue.copyNow(order('a.pdf'));
  mkdirSync(out);
  expect(await queue.copyNow(order('a.pdf'))).toMatchObject({ status: 'ok', name: 'a.pdf' });
  expect(await queue.pendingSources()).toEqual([]);
});

test('a copy that arrives while an older one is tried again is the only one', async () => {
  queue.start();
  await queue.copyNow(order('a.pdf'));
  mkdirSync(out);
  const [copied] = await Promise.all([queue.copyNow(order('a.pdf')), queue.retryNow()]);
  queue.stop();
  expect(copied).toMatchObject({ status: 'ok' });
  expect(readdirSync(out)).toEqual(['a.pdf']);
});

test('a newer copy that fails waits on, while an older one was about to be tried again', async () => {
  queue.start();
  await queue.copyNow({ ...order('old.pdf'), key: 'a' });
  mkdirSync(out);
  let calls = 0;
  destination = async () => (++calls === 2 ? join(base, 'gone') : out);
  const [, newer] = await Promise.all([queue.retryNow(), queue.copyNow({ ...order('new.pdf'), key: 'a' })]);
  queue.stop();
  expect(newer).toMatchObject({ status: 'failed', retry: true });
  expect(await queue.pendingSources()).toEqual([join(base, 'new.pdf')]);
});

test('a list that can’t be read keeps no copy from arriving, and none arrives twice', async () => {
  mkdirSync(join(base, 'queue/pending.json'), { recursive: true });
  expect(await queue.copyNow(order('a.pdf'))).toMatchObject({ status: 'failed', retry: false });
  mkdirSync(out);
  expect(await queue.copyNow(order('a.pdf'))).toMatchObject({ status: 'ok', name: 'a.pdf' });
  expect(readdirSync(out)).toEqual(['a.pdf']);
});

test.each<[string, () => void, Partial<RetryOutcome> | undefined, number]>([
  ['switched off', () => (destination = async () => ''), { error: 'off', final: true, attempts: 1 }, 0],
  ['with settings that can’t be read', () => (destination = () => Promise.reject(new Error('busy'))), undefined, 1],
  ['without its file', () => rmSync(join(base, 'a.pdf')), { error: 'source_missing', final: true }, 0],
  ['after three days', () => (now += 3 * 24 * 60 * MINUTE), { error: 'not_found', final: true }, 0],
])('a waiting copy %s', async (_, happens, outcome, left) => {
  queue.start();
  await queue.copyNow(order('a.pdf'));
  happens();
  now += MINUTE;
  await queue.retryDue();
  queue.stop();

  if (outcome) expect(outcomes).toMatchObject([outcome]);
  else expect(outcomes).toEqual([]);
  expect(await queue.pendingSources()).toHaveLength(left);
});
