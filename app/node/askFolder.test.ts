import { mkdirSync, mkdtempSync, renameSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import { askFolder, isTakenAway, onceWithinReach } from './askFolder.ts';
import { fileExists } from './files.ts';
import { runtime } from './runtime.ts';

const [share, disk] = process.platform === 'win32' ? ['\\\\server\\prints', 'D:\\'] : ['/share', '/disk'];

afterEach(() => void vi.useRealTimers());

test('A share that does not answer gets one question, and keeps nobody waiting for others', async () => {
  vi.useFakeTimers();
  let answer = (_: string) => {};
  const question = vi.fn(() => new Promise<string>((resolve) => (answer = resolve)));
  const asked = Promise.allSettled([askFolder(share, question), askFolder(share, question)]);
  expect(await askFolder(disk, async () => 'here')).toBe('here');
  await vi.advanceTimersByTimeAsync(5000);
  expect(await asked).toMatchObject(Array(2).fill({ reason: { code: 'ETIMEDOUT' } }));
  await expect(askFolder(join(share, 'below'), question)).rejects.toMatchObject({ code: 'ETIMEDOUT' });
  expect(question).toHaveBeenCalledTimes(1);

  answer('late');
  await vi.advanceTimersByTimeAsync(0);
  answer('late');
  await vi.advanceTimersByTimeAsync(0);
  expect(await askFolder(share, async () => 'back')).toBe('back');
});

test('a file has not been taken away when its share comes back while one looks for it', async () => {
  const base = mkdtempSync(join(runtime().userDataDir, 'share-'));
  const file = join(base, 'Kim', 'a.pdf');
  mkdirSync(file, { recursive: true });
  renameSync(base, `${base} away`);
  const isTaken = isTakenAway(file, base);
  await askFolder(base, async () => {
    await fileExists(file); // Answered after the same question of the other.
    renameSync(`${base} away`, base);
  });
  expect(await isTaken).toBe(false);
  rmSync(file, { recursive: true });
  expect(await isTakenAway(file, base)).toBe(true);
});

test('what has failed just before its folder was back is done again, and fails the second time', async () => {
  const stale = Object.assign(new Error('stale'), { syscall: 'read' });
  const folder = runtime().userDataDir;
  const copy = vi.fn(async () => 'copied').mockRejectedValueOnce(stale);
  expect(await onceWithinReach(folder, copy)).toBe('copied');
  await expect(onceWithinReach(folder, () => Promise.reject(stale))).rejects.toBe(stale);
});
