import { expect, test } from 'vitest';
import { Programs } from './Programs.ts';

test('a program that reads its input to the end does not wait for ever', async () => {
  const script = "process.stdin.resume().on('end', () => process.exit(3))";
  expect(await new Programs().run(process.execPath, ['-e', script])).toMatchObject({ exitCode: 3 });
  await expect(new Programs().run('no-such-program', [])).rejects.toThrow('ENOENT');
});
