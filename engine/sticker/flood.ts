import type { Picture } from './readPicture.ts';

/**
 * Marks the pixels that are reached from others, from neighbour to neighbour. It goes on in waves: they stay short
 * where a list of all that waits would take more memory than the picture.
 */
export function flood(
  { width, height }: Pick<Picture, 'width' | 'height'>,
  starts: Iterable<number>,
  isReached: (at: number, from: number) => boolean,
): Uint8Array {
  const reached = new Uint8Array(width * height);
  let wave: number[] = [];
  const take = (at: number, from: number) => {
    if (reached[at] || !isReached(at, from)) return;
    reached[at] = 1;
    wave.push(at);
  };
  for (const at of starts) take(at, at);
  while (wave.length) {
    const last = wave;
    wave = [];
    for (const at of last) {
      if (at % width > 0) take(at - 1, at);
      if (at % width < width - 1) take(at + 1, at);
      if (at >= width) take(at - width, at);
      if (at < width * (height - 1)) take(at + width, at);
    }
  }
  return reached;
}
