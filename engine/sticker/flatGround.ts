import { flood } from './flood.ts';
import type { Picture } from './readPicture.ts';

/** Of 255, in each of the three colours: what a JPEG file makes of a flat area, and near an edge. */
const NOISE = 12;
const NOISE_AT_EDGES = 20;
/** A shadow ends softly, a printed area does not: so far two neighbouring pixels of it differ at most. */
const SOFT = 6;
/** A shadow has the ground's own tint. */
const SAME_TINT = 10;
/** Of the picture's border. The rest of it may be a subject that is cut tightly. */
const LEAST_SHARE = 0.75;
/**
 * A thin line around a photograph is no ground: so much of the border has the colour this far inside, too. Around a label
 * it is one: there, the print has one colour.
 */
const LEAST_SHARE_INSIDE = 0.5;
const INSIDE = 0.015;
/** From here on a colour counts as white paper. */
const WHITE = 225;

/**
 * Tells the pixels of the ground around a drawing or a product, when all of it has one colour; nothing of other
 * pictures. What `mayBeShadow` names belongs to it where it darkens the ground softly.
 */
export function flatGround(
  picture: Picture,
  mayBeShadow: (at: number) => boolean,
): ((at: number) => boolean) | undefined {
  const { pixels, width, height } = picture;
  const border = borderOf(picture, 0);
  const ground = usualColor(picture, border);
  const isLike = (color: Color, at: number, most: number) =>
    Math.abs(pixels[at * 4]! - color[0]) <= most &&
    Math.abs(pixels[at * 4 + 1]! - color[1]) <= most &&
    Math.abs(pixels[at * 4 + 2]! - color[2]) <= most;
  const isGround = (at: number, most: number) => isLike(ground, at, most);
  const isFlat = (at: number) => isGround(at, NOISE);
  const corners = [0, width - 1, width * (height - 1), width * height - 1];
  const free = border.filter(isFlat);
  const inside = borderOf(picture, Math.ceil(INSIDE * Math.min(width, height)));
  if (!corners.every(isFlat) || free.length < border.length * LEAST_SHARE) return undefined;
  if (inside.filter(isFlat).length < inside.length * LEAST_SHARE_INSIDE) {
    const print = usualColor(picture, inside);
    if (inside.filter((at) => isLike(print, at, NOISE)).length < inside.length * LEAST_SHARE) return undefined;
  }

  const brightness = Math.max(1, ground[0] + ground[1] + ground[2]);
  const isShadow = (at: number, from: number) => {
    const share = (pixels[at * 4]! + pixels[at * 4 + 1]! + pixels[at * 4 + 2]!) / brightness;
    for (let channel = 0; channel < 3; channel++) {
      const value = pixels[at * 4 + channel]!;
      if (Math.abs(value - pixels[from * 4 + channel]!) > SOFT) return false;
      if (Math.abs(value - share * ground[channel]!) > SAME_TINT) return false;
    }
    return share <= 1 && mayBeShadow(at);
  };
  const around = flood(picture, free, (at, from) => isGround(at, NOISE_AT_EDGES) || isShadow(at, from));
  // A white face belongs to its drawing, and white edges show on no paper.
  if (ground.every((value) => value >= WHITE)) return (at) => around[at] === 1;
  // A coloured ground also shows within letters and handles, and mixes with the pixels beside it.
  const hasColor = (at: number) => around[at] === 1 || isGround(at, NOISE_AT_EDGES);
  return (at) => hasColor(at) || hasColor(at - 1) || hasColor(at + 1) || hasColor(at - width) || hasColor(at + width);
}

type Color = readonly [red: number, green: number, blue: number];

function usualColor({ pixels }: Picture, places: readonly number[]): Color {
  const usual = (channel: number) => {
    const values = places.map((at) => pixels[at * 4 + channel]!).sort((one, other) => one - other);
    return values[values.length >> 1]!;
  };
  return [usual(0), usual(1), usual(2)];
}

function borderOf({ width, height }: Picture, depth: number): number[] {
  const [right, bottom] = [width - 1 - depth, height - 1 - depth];
  const border: number[] = [];
  for (let x = depth; x <= right; x++) border.push(width * depth + x, width * bottom + x);
  for (let y = depth + 1; y < bottom; y++) border.push(width * y + depth, width * y + right);
  return border;
}
