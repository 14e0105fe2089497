const ICC_IDENTIFIER = [...'ICC_PROFILE\0'].map((sign) => sign.charCodeAt(0));

const APP2 = 0xe2;
const END_OF_IMAGE = 0xd9;
const START_OF_SCAN = 0xda;

/** The JPEG with its embedded colour profile blanked, in a copy; the very same bytes when it carries none. */
export function withoutColourProfile(jpeg: Uint8Array): Uint8Array {
  let result = jpeg;
  for (const { marker, start, end } of headerSegments(jpeg)) {
    const isProfile = marker === APP2 && ICC_IDENTIFIER.every((byte, index) => jpeg[start + index] === byte);
    if (!isProfile || end - start < ICC_IDENTIFIER.length) continue;
    if (result === jpeg) result = jpeg.slice();
    result.fill(0, start, end);
  }
  return result;
}

/** The segments before the picture itself; `start` and `end` enclose what follows the length. */
function* headerSegments(jpeg: Uint8Array): Generator<{ marker: number; start: number; end: number }> {
  let at = 2;
  while (at + 4 <= jpeg.length && jpeg[at] === 0xff) {
    const marker = jpeg[at + 1]!;
    if (marker === START_OF_SCAN || marker === END_OF_IMAGE) return;
    if (marker === 0xff) {
      at += 1; // Markers may be preceded by any number of these.
    } else if (marker === 0x01 || (marker >= 0xd0 && marker <= 0xd7)) {
      at += 2; // These have no length.
    } else {
      const length = (jpeg[at + 2]! << 8) | jpeg[at + 3]!;
      if (length < 2) return;
      yield { marker, start: at + 4, end: at + 2 + length };
      at += 2 + length;
    }
  }
}
