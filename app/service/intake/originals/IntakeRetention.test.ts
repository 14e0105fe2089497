import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { runtime } from '../../../node/runtime.ts';
import { IntakeRetention } from './IntakeRetention.ts';

const DAY = 86_400_000;
const GIB = 1024 ** 3;
const silent = { log() {}, info() {}, warn() {}, error() {} };

let base: string;
let root: string;
let rootsFile: string;
let now: number;
let disk: { free: number; total: number };
let retention: IntakeRetention;

beforeEach(() => {
  base = mkdtempSync(join(runtime().userDataDir, 'save-'));
  root = join(base, '_원본보관');
  rootsFile = join(mkdtempSync(join(runtime().userDataDir, 'held-')), 'roots.json');
  now = new Date(2026, 11, 23, 15).getTime();
  disk = { free: 500 * GIB, total: 1000 * GIB };
  retention = new IntakeRetention(
    rootsFile,
    silent,
    () => now,
    async () => disk,
  );
});

function received(path: string, content = 'pdf'): string {
  const file = join(base, path);
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, content);
  return file;
}

const hold = (src: string, keepDays = 7) => retention.stash({ baseDir: base, src, keepDays });

test('a held file keeps its way below the day, and goes after its last day', async () => {
  const src = received('2026/12/23/Kim/a.pdf');
  expect(await hold(src)).toMatchObject({ ok: true, keepUntil: '2026-12-30', holdUntil: null });
  received('2026/12/23/Kim/a.pdf', 'another');
  await hold(src);
  const day = join(root, '2026-12-23');
  expect(readdirSync(join(day, '2026/12/23/Kim')).sort()).toEqual(['a (1).pdf', 'a.pdf']);
  expect(existsSync(src)).toBe(false);

  now = new Date(2026, 11, 30, 23, 59).getTime();
  expect(await retention.cleanup()).toMatchObject({ expired: 0, roots: 1 });
  now += 60_000;
  expect(await retention.cleanup()).toMatchObject({ expired: 2, freedBytes: 10, errors: 0 });
  expect(readdirSync(root)).toEqual([]);
});

test('a file to be deleted at once goes when all is safe, and never another', async () => {
  const held = await hold(received('Kim/a.pdf'), 0);
  if (!held.ok) throw new Error(held.error);
  expect(held).toMatchObject({ keepUntil: null, holdUntil: '2026-12-30' });
  const stranger = join(dirname(held.path), 'b.pdf');
  writeFileSync(stranger, 'not listed');

  expect(await retention.discard(stranger)).toEqual({ ok: false, code: 'not_listed' });
  expect(await retention.discard(held.path)).toEqual({ ok: true });
  expect(readdirSync(dirname(held.path))).toEqual(['b.pdf']);
  expect(await hold(stranger)).toEqual({ ok: false, code: 'error', error: 'bad_source' });
});

// Wine makes no link between folders.
test.skipIf(process.platform === 'win32')('nothing is deleted through a link', async () => {
  const elsewhere = received('elsewhere/a.pdf', 'the customer’s');
  const held = await hold(received('Kim/a.pdf'));
  if (!held.ok) throw new Error(held.error);
  rmSync(dirname(held.path), { recursive: true });
  symlinkSync(dirname(elsewhere), dirname(held.path), 'junction');

  now += 30 * DAY;
  expect(await retention.cleanup()).toMatchObject({ expired: 0, skipped_links: 1 });
  expect(readFileSync(elsewhere, 'utf8')).toBe('the customer’s');
});

test('on a full drive the oldest files go before their time, until there is room', async () => {
  for (const name of ['a', 'b', 'c']) {
    await hold(received(`Kim/${name}.pdf`, 'x'.repeat(100)));
    now += DAY;
  }
  disk = { free: 20 * GIB - 150, total: 1000 * GIB };
  expect(await retention.diskLow(base)).toBe(true);
  expect(await retention.cleanup()).toMatchObject({ expired: 0, early: 2, earlyBytes: 200 });
  expect(readdirSync(root)).toEqual(['2026-12-25']);
});

test('a list that cannot be written keeps the file where it is; a damaged one is set aside', async () => {
  const src = received('Kim/a.pdf');
  mkdirSync(join(root, '2026-12-23/_qk_manifest.json'), { recursive: true });
  expect(await hold(src)).toMatchObject({ ok: false });
  expect(existsSync(src)).toBe(true);

  rmSync(root, { recursive: true });
  await hold(received('Kim/b.pdf'));
  const manifest = join(root, '2026-12-23/_qk_manifest.json');
  writeFileSync(manifest, '{"entries": [');
  expect(await hold(src)).toMatchObject({ ok: true });
  expect(readdirSync(dirname(manifest)).filter((name) => name.includes('unreadable'))).toHaveLength(1);
});
