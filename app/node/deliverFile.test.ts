import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test, vi } from 'vitest';
import { deliverCopy } from '../service/intake/delivery/deliverCopy.ts';
import { copyBeside } from './deliverFile.ts';

/** What would have been replaced, by its name. */
const replaced: string[] = [];
/** As on a memory stick: no file has a second name. */
vi.mock('node:fs/promises', async (load) => {
  const real = await load<typeof import('node:fs/promises')>();
  return {
    ...real,
    link: () => Promise.reject(Object.assign(new Error('operation not permitted'), { code: 'EPERM' })),
    rename: (file: string, target: string) => {
      if (existsSync(target)) replaced.push(target);
      return real.rename(file, target);
    },
  };
});

const folder = mkdtempSync(join(tmpdir(), 'moxtrel-deliver-'));
afterAll(() => rmSync(folder, { recursive: true }));

test('Also without links a file shows up whole, and two that come at once get names of their own', async () => {
  const [source, output] = [join(folder, 'made.pdf'), mkdtempSync(join(folder, 'output-'))];
  writeFileSync(source, 'sheets');
  writeFileSync(join(output, 'book.pdf'), 'earlier');
  const names = ['', ' (1)', ' (2)', ' (3)', ' (4)', ' (5)', ' (6)', ' (7)', ' (8)'].map((end) => `book${end}.pdf`);
  const delivered = await Promise.all([
    ...[1, 2, 3, 4].map(() => copyBeside(source, output, names)),
    ...[1, 2, 3, 4].map(async () => (await deliverCopy(output, { src: source, name: 'book.pdf' })).name),
  ]);
  expect(replaced).toEqual([]);
  expect(readdirSync(output).sort()).toEqual(['book.pdf', ...delivered].sort());
  expect(new Set(delivered).size).toBe(8);
  expect(readFileSync(join(output, 'book.pdf'), 'utf8')).toBe('earlier');
  for (const name of delivered) expect(readFileSync(join(output, name), 'utf8')).toBe('sheets');
});

test('What an application that was killed has left beside a name keeps no later file from it', async () => {
  const [source, output] = [join(folder, 'next.pdf'), mkdtempSync(join(folder, 'output-'))];
  writeFileSync(source, 'sheets');
  writeFileSync(join(output, '0001.pdf.part'), '');
  expect(await copyBeside(source, output, ['0001.pdf'])).toBe('0001.pdf');
});
