const MOST_STEPS = 50;

/** How many pixels a line and a page are. */
const UNIT_PX = [1, 40, 800];
const IN_PIXELS = 0;
const IN_LINES = 1;

/** What a notch is in `wheelDeltaY`, the old measure, which only mice give in whole notches. */
const NOTCH = 120;
/** A notch moves further than a touchpad does where it comes to the same old measure. */
const LEAST_NOTCH_PX = 50;

export interface WheelTurn {
  /** Towards the user is positive. */
  readonly pixels: number;
  /** Of a wheel with notches; 0 for a touchpad, which moves as far as the finger does. */
  readonly steps: number;
}

export function readWheel(
  { deltaY, deltaMode, wheelDeltaY = 0 }: Pick<WheelEvent, 'deltaY' | 'deltaMode'> & { wheelDeltaY?: number },
  pixelRatio: number,
): WheelTurn {
  const pixels = deltaY * UNIT_PX[deltaMode]!;
  // Where the screen is magnified, some browsers give both measures in its larger pixels.
  const notches = countNotches(pixels, wheelDeltaY) || countNotches(pixels * pixelRatio, wheelDeltaY * pixelRatio);
  if (deltaMode === IN_PIXELS && !notches) return { pixels, steps: 0 };
  // A notch scrolls three lines.
  const turned = deltaMode === IN_LINES ? Math.abs(deltaY) / 3 : notches || Math.abs(pixels) / 100;
  return { pixels, steps: Math.sign(pixels) * Math.min(Math.max(Math.round(turned), 1), MOST_STEPS) };
}

function countNotches(pixels: number, wheelDelta: number): number {
  const notches = Math.abs(wheelDelta) / NOTCH;
  const whole = Math.round(notches);
  const isWhole = Math.abs(notches - whole) < 0.02; // Not quite, once it has been divided and rounded.
  return isWhole && Math.abs(pixels) >= whole * LEAST_NOTCH_PX ? whole : 0;
}
