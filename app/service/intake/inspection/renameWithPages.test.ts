import { readdirSync } from 'node:fs';
import { rename } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { intakeStage } from '../intakeStage.ts';
import { renameWithPages } from './renameWithPages.ts';

vi.mock('node:fs/promises', async (original) => {
  const real = await original<typeof import('node:fs/promises')>();
  return { ...real, rename: vi.fn(real.rename) };
});

async function renamed(name: string, others: string[] = []): Promise<string> {
  const { core, base, put } = intakeStage();
  put(Object.fromEntries([name, ...others].map((each) => [each, ''])));
  const path = await renameWithPages(core, join(base, name), 12);
  expect(readdirSync(base)).toContain(basename(path));
  expect(readdirSync(base)).toHaveLength(1 + others.length);
  return basename(path);
}

test.each([
  ['a.pdf', [], 'a_12p.pdf'],
  ['a_12p.pdf', [], 'a_12p.pdf'],
  ['a (1).pdf', ['a_12p.pdf'], 'a_12p (1).pdf'],
  ['a_12p (1).pdf', ['a_12p.pdf'], 'a_12p (1).pdf'],
  ['a.pdf', ['a_12p_보정.pdf'], 'a_12p (1).pdf'],
])('%s of 12 pages, beside %j', async (name, others, expected) => {
  expect(await renamed(name, others)).toBe(expected);
});

test('a file that is open elsewhere is renamed a moment later, and keeps its name when that never works', async () => {
  vi.mocked(rename).mockRejectedValueOnce(Object.assign(new Error(), { code: 'EBUSY' }));
  expect(await renamed('a.pdf')).toBe('a_12p.pdf');
  vi.mocked(rename).mockRejectedValueOnce(Object.assign(new Error(), { code: 'EROFS' }));
  expect(await renamed('a.pdf')).toBe('a.pdf');
});
