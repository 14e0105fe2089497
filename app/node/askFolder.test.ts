import { join } from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import { askFolder } from './askFolder.ts';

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
