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
import { setTimeout as wait } from 'node:timers/promises';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { runtime } from '../../../node/runtime.ts';
import type { OutlineResult } from './OutlineEngine.ts';
import { type OutlineEvent, type OutlineOwner, OutlineQueue } from './OutlineQueue.ts';

const MINUTE = 60_000;
const silent = { log() {}, info() {}, warn() {}, error() {} };

let base: string;
let now: number;
let events: (OutlineEvent & { file: string })[];
let owner: OutlineOwner;
let queue: OutlineQueue;
const at = (...names: string[]) => join(base, ...names);

beforeEach(async () => {
  base = mkdtempSync(join(runtime().userDataDir, 'outlines-'));
  mkdirSync(at('Kim'));
  now = Date.now();
  events = [];
  owner = {
    folder: at('queue'),
    settings: async () => ({ on: true, dest: '' }),
    make: async (input, output) => made('created', output, `lines of ${readFileSync(input, 'utf8')}`),
    isBusy: () => false,
    heard: ({ fileName: file }, event) => void events.push({ ...event, file }),
  };
  await start();
});

function made(status: OutlineResult['status'], output: string, content: string): OutlineResult {
  writeFileSync(output, content);
  return { status };
}

/** Also as after a restart. */
async function start(): Promise<void> {
  queue = new OutlineQueue(owner, silent, () => now);
  const own = queue;
  onTestFinished(() => own.stop());
  await queue.start();
}

/** The file is gone as soon as it waits. */
async function enqueue(fileName: string, { relDir = '', content = fileName } = {}) {
  const src = at(fileName);
  writeFileSync(src, content);
  const meta = { resultKey: 'S1', fileName, folder: at('Kim'), substitute: false, deadlineS: 1200, maxPages: 1000 };
  const name = fileName.replace('.pdf', '_아웃라인.pdf');
  const place = relDir ? { relDir } : { destDir: at('Kim') };
  const status = await queue.enqueue({ src, srcBase: base, name, ...place, meta });
  rmSync(src);
  return status;
}

const told = () => events.map(({ file, type }) => `${file} ${type}`);
const last = () => events.at(-1);
const hasEnded = (count = 1) =>
  vi.waitFor(() => expect(events.filter(({ type }) => /done|gaveup|skipped/.test(type))).toHaveLength(count));
/** Its files go last. */
const isEmpty = () =>
  vi.waitFor(() => {
    expect(queue.items).toEqual([]);
    expect(readdirSync(at('queue/work'))).toEqual([]);
  });

test('files are made one after another, and their copies take free names', async () => {
  writeFileSync(at('Kim', 'a_아웃라인.pdf'), 'there');
  owner.make = async (input, output, { fileName }, onProgress) => {
    onProgress({ phase: 'gate', done: 1, total: 2 });
    return made(fileName === 'b.pdf' ? 'partial' : 'created', output, readFileSync(input, 'utf8'));
  };
  expect(await Promise.all(['a.pdf', 'b.pdf'].map((name) => enqueue(name)))).toEqual(['queued', 'queued']);
  await hasEnded(2);
  await isEmpty();
  // Of files that arrive together either may be the first.
  const [first, second] = ['a.pdf', 'b.pdf'].map((name) => [`${name} start`, `${name} progress`, `${name} done`]);
  const making = told().filter((event) => !event.endsWith('queued'));
  expect([[first, second].flat(), [second, first].flat()]).toContainEqual(making);
  expect(readdirSync(at('Kim')).sort()).toEqual(['a_아웃라인 (1).pdf', 'a_아웃라인.pdf', 'b_아웃라인_일부.pdf']);
  expect(events).toContainEqual(expect.objectContaining({ dest: at('Kim', 'b_아웃라인_일부.pdf'), attempts: 1 }));
});

test.each<[what: string, make: OutlineOwner['make'], result: OutlineResult]>([
  ['nothing to outline', async () => ({ status: 'skipped', code: 'no_text' }), { status: 'skipped', code: 'no_text' }],
  ['an engine that fails', () => Promise.reject(new Error('broken')), { status: 'failed', code: 'unexpected' }],
  ['a copy that is not there', async () => ({ status: 'created' }), { status: 'failed', code: 'save_error' }],
])('%s leaves no copy', async (_, make, result) => {
  owner.make = make;
  await enqueue('a.pdf');
  await isEmpty();
  expect(last()).toMatchObject({ type: 'done', result, attempts: 0 });
  expect(readdirSync(at('Kim'))).toEqual([]);
});

test('files wait while others are worked on, and as long as nobody knows whether they are wanted', async () => {
  let isBusy = true;
  owner.isBusy = () => isBusy;
  await enqueue('a.pdf');
  await wait(50);
  expect(told()).toEqual(['a.pdf queued']);

  isBusy = false;
  owner.settings = () => Promise.reject(new Error('busy'));
  await queue.retryNow();
  await wait(50);
  expect(queue.items).toHaveLength(1);

  owner.settings = async () => ({ on: true, dest: '' });
  await queue.retryNow();
  await hasEnded();
});

test('a copy whose folder is missing comes once it is there, also after a restart', async () => {
  const dest = at('gathered');
  owner.settings = async () => ({ on: true, dest });
  await enqueue('a.pdf', { relDir: '2026/Kim' });
  await vi.waitFor(() => expect(last()).toMatchObject({ type: 'retry', error: 'not_found', attempts: 1 }));
  expect(existsSync(dest)).toBe(false);
  queue.stop();

  await start();
  now += MINUTE;
  await queue.retryNow();
  await vi.waitFor(() => expect(last()).toMatchObject({ type: 'retry', attempts: 2 }));
  mkdirSync(dest);
  await queue.retryNow();
  await hasEnded();
  expect(last()).toMatchObject({ type: 'done', attempts: 3, dest: join(dest, '2026/Kim/a_아웃라인.pdf') });
  expect(readFileSync(join(dest, '2026/Kim/a_아웃라인.pdf'), 'utf8')).toBe('lines of a.pdf');
});

test('a clock that was set back holds up no copy', async () => {
  rmSync(at('Kim'), { recursive: true });
  await enqueue('a.pdf');
  await vi.waitFor(() => expect(last()?.type).toBe('retry'));
  mkdirSync(at('Kim'));
  now -= 30 * 24 * 60 * MINUTE;
  await enqueue('b.pdf'); // It looks at everything that waits.
  await hasEnded(2);
  expect(readdirSync(at('Kim')).sort()).toEqual(['a_아웃라인.pdf', 'b_아웃라인.pdf']);
});

test('it is given up after three days', async () => {
  rmSync(at('Kim'), { recursive: true });
  await enqueue('a.pdf');
  await vi.waitFor(() => expect(last()?.type).toBe('retry'));
  now += 3 * 24 * 60 * MINUTE;
  await queue.retryNow();
  await isEmpty();
  expect(last()).toMatchObject({ type: 'gaveup', error: 'not_found', attempts: 2 });
});

test.each(['the whole copy', 'half a copy'])(
  '%s that the application left when it was killed comes once',
  async (left) => {
    writeFileSync(at('Kim', 'a_아웃라인.pdf'), 'there');
    const { heard } = owner;
    const killed = vi.fn(() => new Promise<void>(() => undefined));
    owner.heard = (file, event) => (event.type === 'done' ? killed() : heard(file, event));
    await enqueue('a.pdf');
    const copy = at('Kim', 'a_아웃라인 (1).pdf');
    await vi.waitFor(() => expect(killed).toHaveBeenCalled());
    if (left === 'half a copy') renameSync(copy, `${copy}.part`);
    writeFileSync(at('queue/work/killed_out.pdf.tmp'), 'half');

    owner.heard = heard;
    await start();
    expect(readdirSync(at('queue/work'))).toHaveLength(1);
    await queue.retryNow();
    await hasEnded();
    expect(last()).toMatchObject({ type: 'done', dest: copy });
    expect(readdirSync(at('Kim')).sort()).toEqual(['a_아웃라인 (1).pdf', 'a_아웃라인.pdf']);
  },
);

/** The engine works until it is told to end. */
function holdEngine(): () => void {
  let end = () => {};
  const ended = new Promise<void>((resolve) => (end = resolve));
  owner.make = async (input, output) => {
    const content = readFileSync(input, 'utf8');
    await ended;
    return made('created', output, content);
  };
  return end;
}

test('switched off, it forgets what waits and the result of what runs', async () => {
  const end = holdEngine();
  await enqueue('a.pdf');
  await vi.waitFor(() => expect(last()?.type).toBe('start'));
  await enqueue('b.pdf');
  expect(await queue.clear()).toBe(1);
  expect(last()).toMatchObject({ file: 'b.pdf', type: 'skipped', code: 'off' });
  end();
  await isEmpty();
  expect(last()).toMatchObject({ file: 'a.pdf', type: 'skipped', code: 'off', endedAt: now });
  expect(readdirSync(at('Kim'))).toEqual([]);
});

test('what runs when the application quits is begun anew after the next start', async () => {
  const end = holdEngine();
  await enqueue('a.pdf');
  await vi.waitFor(() => expect(last()?.type).toBe('start'));
  queue.stop();
  end();
  const { items } = queue;
  await vi.waitFor(() => expect(items).toMatchObject([{ state: 'queued' }]));
  expect(last()?.type).toBe('start');

  await start();
  expect(last()).toEqual({ file: 'a.pdf', type: 'queued', restart: true });
  await queue.retryNow();
  await hasEnded();
  expect(readdirSync(at('Kim'))).toEqual(['a_아웃라인.pdf']);
});

test('a new file takes the place of an older one of its name', async () => {
  const end = holdEngine();
  await enqueue('a.pdf', { content: 'old' });
  await vi.waitFor(() => expect(last()?.type).toBe('start'));
  await enqueue('a.pdf', { content: 'older than the last' });
  await enqueue('a.pdf', { content: 'new' });
  end();
  await isEmpty();
  expect(readdirSync(at('Kim'))).toEqual(['a_아웃라인.pdf']);
  expect(readFileSync(at('Kim', 'a_아웃라인.pdf'), 'utf8')).toBe('new');
});

test('a file that can’t be copied is refused, unless its share is away', async () => {
  const meta = { resultKey: 'S1', fileName: 'a.pdf', folder: at('Kim'), substitute: false, deadlineS: 1, maxPages: 1 };
  const order = { src: at('share/a.pdf'), srcBase: at('share'), name: 'a', destDir: at('Kim'), meta };
  mkdirSync(order.srcBase);
  expect(await queue.enqueue(order)).toBe('failed');
  expect(last()).toMatchObject({ type: 'skipped', code: 'source_missing', error: 'source_missing' });
  expect(queue.items).toEqual([]);

  writeFileSync(order.src, '');
  renameSync(order.srcBase, at('away'));
  const waiting = queue.enqueue(order);
  await wait(100);
  renameSync(at('away'), order.srcBase);
  expect(await waiting).toBe('queued');
});
