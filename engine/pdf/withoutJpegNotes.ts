const MARK = 0xff;
/** Where and with what a photo was taken, what an image editor keeps for itself, and comments. */
const NOTES = new Set([0xe1, 0xed, 0xfe]);

/** A part that says how long it is. From the first other one on, all stays. */
const hasLength = (mark = 0) => mark >= 0xc0 && mark < MARK && !(mark >= 0xd0 && mark <= 0xda);

/** The same picture without what cameras and programs noted in it. All that decoders read stays as it is. */
export function withoutJpegNotes(jpeg: Uint8Array): Uint8Array {
  const kept: Uint8Array[] = [];
  let keptUntil = 0;
  for (let at = 2; jpeg[at] === MARK && hasLength(jpeg[at + 1]); ) {
    const end = at + 2 + ((jpeg[at + 2]! << 8) | jpeg[at + 3]!);
    if (!(end <= jpeg.length)) break;
    if (NOTES.has(jpeg[at + 1]!)) {
      kept.push(jpeg.subarray(keptUntil, at));
      keptUntil = end;
    }
    at = end;
  }
  return kept.length ? Buffer.concat([...kept, jpeg.subarray(keptUntil)]) : jpeg;
}
