import { expect, it } from 'vitest';
import { withoutColourProfile } from './jpegProfile.ts';

const text = (signs: string) => [...signs].map((sign) => sign.charCodeAt(0));
const segment = (marker: number, content: number[], length = content.length + 2) => [
  0xff,
  marker,
  length >> 8,
  length & 255,
  ...content,
];
const profilePart = (...bytes: number[]) => segment(0xe2, [...text('ICC_PROFILE\0'), ...bytes]);
const blanked = (bytes: number) => segment(0xe2, Array(12 + bytes).fill(0));

const start = [0xff, 0xd8];
const picture = [0xff, 0xda, 0, 2, 1, 2, 3, 4];

it.each([
  ['no profile', [...start, ...segment(0xe0, text('JFIF')), ...picture], null],
  [
    'a profile in two parts, after fill bytes and a marker without length',
    [...start, 0xff, ...profilePart(1, 2, 7), 0xff, 0xd0, ...profilePart(2, 2), ...picture],
    [...start, 0xff, ...blanked(3), 0xff, 0xd0, ...blanked(2), ...picture],
  ],
  ['another kind of APP2', [...start, ...segment(0xe2, text('MPF\0aaaaaaaaaaaaa')), ...picture], null],
  ['an identifier cut short', [...start, ...segment(0xe2, text('ICC_PROFILE')), 0, ...picture], null],
  ['a profile after the start of the picture', [...start, ...picture, ...profilePart(1)], null],
  ['a broken length', [...start, ...segment(0xe0, [], 1), ...profilePart(1)], null],
  [
    'a profile cut off by the end of the file',
    [...start, ...segment(0xe2, [...text('ICC_PROFILE\0'), 5], 400)],
    [...start, ...segment(0xe2, Array(13).fill(0), 400)],
  ],
])('blanks %s', (_, bytes, expected) => {
  const jpeg = Uint8Array.from(bytes);
  const result = withoutColourProfile(jpeg);
  if (expected) expect([...result]).toEqual(expected);
  else expect(result).toBe(jpeg);
  expect([...jpeg]).toEqual(bytes);
});
