import { PassThrough } from 'node:stream';
import { expect, it } from 'vitest';
import { copyWrites } from './mainLog.ts';

it('logs each write once, as a line of text, and still writes it', () => {
  const log: string[] = [];
  const stream = new PassThrough();
  copyWrites(stream as unknown as NodeJS.WriteStream, 'OUT', (text) => log.push(text));
  stream.write('abc');
  stream.write(Buffer.from('둘\nlines\n'));
  expect(log.map((line) => line.replace(/^\[\d{4}-\d\d-\d\dT[\d:.]+Z\]/, '<time>'))).toEqual([
    '<time> [OUT] abc\n',
    '<time> [OUT] 둘\nlines\n',
  ]);
  expect(stream.read().toString()).toBe('abc둘\nlines\n');
});
