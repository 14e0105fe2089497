import { expect, it } from 'vitest';
import { readWheel } from './readWheel.ts';

it.each([
  ['a notch of a mouse', { deltaY: 100, deltaMode: 0, wheelDeltaY: -120 }, { pixels: 100, steps: 1 }],
  ['three at once, away from the user', { deltaY: -300, deltaMode: 0, wheelDeltaY: 360 }, { pixels: -300, steps: -3 }],
  ['three lines', { deltaY: 3, deltaMode: 1 }, { pixels: 120, steps: 1 }],
  ['a page', { deltaY: 1, deltaMode: 2 }, { pixels: 800, steps: 8 }],
  ['a slow swipe', { deltaY: 4, deltaMode: 0, wheelDeltaY: -12 }, { pixels: 4, steps: 0 }],
  [
    'a swipe whose old measure is that of a notch by chance',
    { deltaY: 40, deltaMode: 0, wheelDeltaY: -120 },
    { pixels: 40, steps: 0 },
  ],
  ['sideways', { deltaY: 0, deltaMode: 0, wheelDeltaY: 0 }, { pixels: 0, steps: 0 }],
])('reads %s', (_, event, expected) => {
  expect(readWheel(event)).toEqual(expected);
});
