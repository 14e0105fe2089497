import { setTimeout as pause } from 'node:timers/promises';
import { expect, it } from 'vitest';
import { diesWithin, filesWhileAlive } from './lifeSpan.ts';

it('leaves nothing of the dead that could come back to life, however slow its files are', async () => {
  const written: string[] = [];
  const { readFile, writeFile } = filesWhileAlive({
    readFile: (_name: string, ms: number) => pause(ms),
    writeFile: async (name: string, ms = 0) => {
      await pause(ms);
      written.push(name);
    },
  });
  const died = await diesWithin(2, async () => {
    const others = [
      writeFile('slow', 70).then(() => writeFile('after a slow one')),
      readFile('large', 140).then(() => writeFile('what was read')),
    ];
    await writeFile('quick');
    await writeFile('one too many');
    await Promise.all(others);
  });
  expect([died, written]).toEqual([true, ['quick', 'slow']]);
  await writeFile('in the next life', 140);
  expect(written).toEqual(['quick', 'slow', 'in the next life']);
});
