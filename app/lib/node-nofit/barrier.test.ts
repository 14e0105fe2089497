import { expect, it } from 'vitest';
import { Barrier } from './barrier.ts';

it('holds a point that is level with a corner, whichever way the last digit fell', () => {
  for (const corners of [7, 12, 60, 61]) {
    const ring = Array.from({ length: corners }, (_, i) => {
      const angle = (2 * Math.PI * i) / corners + 0.1;
      return [10 * Math.cos(angle), 10 * Math.sin(angle)];
    });
    const barrier = new Barrier([Float64Array.from(ring.flat())]);
    for (const [x = 0, y = 0] of ring) {
      // Half-way in from a corner; the ones near the top and the bottom would leave the polygon.
      const inner = x / 2;
      if (Math.hypot(inner, y) > 10 * Math.cos(Math.PI / corners)) continue;
      for (const level of [y, y * (1 + Number.EPSILON), y * (1 - Number.EPSILON)]) {
        expect(barrier.holds(inner, level, 0)).toBe(true);
      }
    }
  }
});
