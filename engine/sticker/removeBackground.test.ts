import sharp from 'sharp';
import { expect, test } from 'vitest';
import { type BackgroundModel, SIDE } from './BackgroundModel.ts';
import { removeBackground } from './removeBackground.ts';

/** It sees a disc in the middle and nothing else, as it does of most labels. */
const model = {
  findSubject: async () =>
    Uint8Array.from({ length: SIDE * SIDE }, (_, at) =>
      Math.hypot((at % SIDE) / SIDE - 0.5, Math.floor(at / SIDE) / SIDE - 0.5) < 0.1 ? 255 : 0,
    ),
} as unknown as BackgroundModel;
const rules = { skip_rembg_alpha_percent: 10, color_gate_thresh: 20, color_gate_high: 128 };

const disc = '<circle cx="50" cy="50" r="10" fill="#d22"/>';
const ring = '<circle cx="50" cy="50" r="30" fill="none" stroke="#222" stroke-width="6"/>';
const shadow = `<filter id="soft"><feGaussianBlur stdDeviation="6"/></filter>
  <rect x="30" y="36" width="44" height="44" opacity=".5" filter="url(#soft)"/>`;

const photograph = (sky: string, grass: string) =>
  `<path d="${sky}" fill="#7bd"/><path d="${grass}" fill="#685"/>${disc}${ring}`;

/** Whether something is left in the disc, beside it within the ring, in the ring, below the ring, and in the corner. */
test.each([
  [
    'a label with transparent corners',
    `<rect width="100" height="100" rx="8" fill="#fd4"/>${disc}`,
    'yes yes yes yes no',
  ],
  ['a drawing on white', `<path d="M0 0h100v100h-100z" fill="#fff"/>${disc}${ring}`, 'yes yes yes no no'],
  ['a drawing on a colour', `<path d="M0 0h100v100h-100z" fill="#7bd"/>${disc}${ring}`, 'yes no yes no no'],
  [
    'a drawing cut tightly',
    `<path d="M0 0h100v100h-100z" fill="#fff"/>${disc}<path d="M15 0h10v100h-10z"/>`,
    'yes no yes no no',
  ],
  ['a product with its shadow', `<path d="M0 0h100v100h-100z" fill="#fff"/>${shadow}${disc}`, 'yes no no no no'],
  ['a photograph', photograph('M0 0h100v60h-100z', 'M0 60h100v40h-100z'), 'yes no no no no'],
  [
    'a photograph in a thin frame',
    `<path d="M0 0h100v100h-100z" fill="#111"/>${photograph('M.5 .5h99v60h-99z', 'M.5 60h99v39.5h-99z')}`,
    'yes no no no no',
  ],
  [
    'a label with a thin edge',
    `<path d="M0 0h100v100h-100z" fill="#fff"/><rect x=".5" y=".5" width="99" height="99" rx="8" fill="#fd4"/>${disc}`,
    'yes yes yes yes no',
  ],
])('of %s, the background goes and the print stays', async (_, drawing, left) => {
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 100 100" width="400" height="400">${drawing}</svg>`;
  const picture = { pixels: await sharp(Buffer.from(svg)).ensureAlpha().raw().toBuffer(), width: 400, height: 400 };
  await removeBackground(picture, async () => model, rules);
  const places = [
    [50, 50],
    [50, 66],
    [20, 50],
    [50, 86],
    [0, 0],
  ] as const;
  const isLeft = places.map(([x, y]) => picture.pixels[(y * 4 * 400 + x * 4) * 4 + 3]! > 127);
  expect(isLeft.map((each) => (each ? 'yes' : 'no')).join(' ')).toBe(left);
});
