/*
 * Checks that notches of a mouse wheel become steps with a sign, while the movements of a touchpad
 * give 0.
 */
import { expect, it } from 'vitest';
import { readWheel } from './readWheel.ts';

const [IN_PIXELS, IN_LINES, IN_PAGES] = [0, 1, 2];

// Each row holds a name, the pixel ratio, the event and the steps expected. With a ratio of 1.75,
// -69 becomes -120.75, near enough to one notch; two notches need 100 pixels, so the quick swipe
// with 80 gives none.
it.each([
  ['a notch of a mouse', 1, { deltaY: 100, deltaMode: IN_PIXELS, wheelDeltaY: -120 }, 1],
  ['three at once, away from the user', 1, { deltaY: -300, deltaMode: IN_PIXELS, wheelDeltaY: 360 }, -3],
  ['a notch where the screen is magnified', 1.75, { deltaY: 57.1, deltaMode: IN_PIXELS, wheelDeltaY: -69 }, 1],
  [
    'a notch in the measure of the mouse on such a screen',
    1.5,
    { deltaY: 100, deltaMode: IN_PIXELS, wheelDeltaY: -120 },
    1,
  ],
  ['three lines', 1, { deltaY: 3, deltaMode: IN_LINES }, 1],
  ['a page', 1, { deltaY: 1, deltaMode: IN_PAGES }, 8],
  ['a slow swipe', 2, { deltaY: 4, deltaMode: IN_PIXELS, wheelDeltaY: -12 }, 0],
  ['a quick swipe that comes to two notches by chance', 2, { deltaY: 80, deltaMode: IN_PIXELS, wheelDeltaY: -240 }, 0],
  ['a move sideways', 1, { deltaY: 0, deltaMode: IN_PIXELS, wheelDeltaY: 0 }, 0],
])('reads %s', (_, pixelRatio, event, steps) => {
  expect(readWheel(event, pixelRatio).steps).toBe(steps);
});
