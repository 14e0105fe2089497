import { expect, test } from 'vitest';
import { inThread } from './inThread.ts';

test('work that is called off before it begins starts no thread', async () => {
  const signal = AbortSignal.abort(new Error('called off'));
  await expect(inThread('no script', () => undefined, { signal })).rejects.toThrow('called off');
});
