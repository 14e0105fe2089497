const MOST_STEPS = 50;

/** How many pixels a line and a page are. */
const UNIT_PX = [1, 40, 800];
const IN_PIXELS = 0;
const IN_LINES = 1;

export interface WheelTurn {
  /** Towards the user is positive. */
  readonly pixels: number;
  /** Of a wheel with notches; 0 for a touchpad, whose turns are as long as the finger moves. */
  readonly steps: number;
}

/** `wheelDeltaY` is the old measure, 120 for a notch: only it tells a mouse from a touchpad. */
export function readWheel(event: Pick<WheelEvent, 'deltaY' | 'deltaMode'> & { wheelDeltaY?: number }): WheelTurn {
  const { deltaY, deltaMode, wheelDeltaY = 0 } = event;
  const pixels = deltaY * UNIT_PX[deltaMode]!;
  const notches = wheelDeltaY % 120 === 0 ? Math.abs(wheelDeltaY / 120) : 0;
  if (deltaMode === IN_PIXELS && !(notches && Math.abs(pixels) >= 50)) return { pixels, steps: 0 };
  // A notch scrolls three lines.
  const turned = deltaMode === IN_LINES ? Math.abs(deltaY) / 3 : notches || Math.abs(pixels) / 100;
  return { pixels, steps: Math.sign(pixels) * Math.min(Math.max(Math.round(turned), 1), MOST_STEPS) };
}
