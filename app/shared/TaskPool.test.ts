import { expect, it } from 'vitest';
import { TaskPool } from './TaskPool.ts';

it('starts waiting tasks in order, one for each that ends, failed ones included', async () => {
  const pool = new TaskPool(2);
  const started: string[] = [];
  const ends: Record<string, (failed?: boolean) => void> = {};
  const results = ['a', 'b', 'c', 'd'].map((name) =>
    pool.run(() => {
      started.push(name);
      return new Promise<string>((resolve, reject) => {
        ends[name] = (failed) => (failed ? reject(new Error(name)) : resolve(name));
      });
    }),
  );
  const settled = Promise.allSettled(results);
  const settle = async (name: string, failed?: boolean) => {
    ends[name]?.(failed);
    await new Promise((resolve) => setTimeout(resolve));
  };
  expect(started.join('')).toBe('ab');
  await settle('b', true);
  expect(started.join('')).toBe('abc');
  await settle('a');
  expect(started.join('')).toBe('abcd');
  await settle('c');
  await settle('d');
  expect((await settled).map(({ status }) => status)).toEqual(['fulfilled', 'rejected', 'fulfilled', 'fulfilled']);
  expect(await pool.run(() => 'free again')).toBe('free again');
});
