import { createHash, randomBytes } from 'node:crypto';
import { expect, it } from 'vitest';
import { planStretches } from '../../app/shell/updates/blockMap.ts';
import { blocksOf } from './blocks.js';

it('finds the same blocks again behind a change of any length', () => {
  const last = randomBytes(4_000_000);
  const next = Buffer.concat([last.subarray(0, 1_000_000), randomBytes(12_345), last.subarray(1_000_100)]);
  const map = (content: Buffer) => {
    const { sizes, checksums } = blocksOf(content);
    return sizes.map((size, index) => ({ size, checksum: checksums[index]! }));
  };

  let position = 0;
  for (const { size, checksum } of map(next)) {
    const block = next.subarray(position, (position += size));
    expect(createHash('sha256').update(block).digest('base64')).toBe(checksum);
  }
  expect(position).toBe(next.length);

  const toFetch = planStretches(map(last), map(next)).filter(({ from }) => from === 'new');
  expect(toFetch.reduce((sum, { length }) => sum + length, 0)).toBeLessThan(900_000);
});
