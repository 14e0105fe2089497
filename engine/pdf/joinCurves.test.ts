import { expect, test } from 'vitest';
import type { Curve } from './curves.ts';
import { joinCurves } from './joinCurves.ts';

test('a circle of lines shorter than the gaps that are allowed is one line', () => {
  const at = (step: number): [number, number] => [10 * Math.cos(step / 50), 10 * Math.sin(step / 50)];
  const lines = Array.from({ length: 314 }, (_, i): Curve => ({ start: at(i), pieces: [at(i + 1)], closed: false }));
  const joined = joinCurves(lines.toSorted((a, b) => a.start[0] - b.start[0]));
  expect(joined.map(({ pieces, closed }) => [pieces.length, closed])).toEqual([[314, true]]);
});
