/** Bands across the room, and as many down. */
const BANDS = 64;

/**
 * Boxes in a room, kept so that those near another box are found without a look at each. One bit stands for one box:
 * for every band it is noted which boxes end before it and which begin behind it.
 */
export class Bands {
  readonly words: number;
  private readonly leftOf: Int32Array;
  private readonly rightOf: Int32Array;
  private readonly above: Int32Array;
  private readonly below: Int32Array;
  private readonly perWidth: number;
  private readonly perHeight: number;
  /** The answer of `find`: a bit for each box that may be near. */
  readonly near: Int32Array;

  constructor(width: number, height: number, boxes: number) {
    this.words = Math.ceil(boxes / 32);
    this.leftOf = new Int32Array(BANDS * this.words);
    this.rightOf = new Int32Array(BANDS * this.words);
    this.above = new Int32Array(BANDS * this.words);
    this.below = new Int32Array(BANDS * this.words);
    this.near = new Int32Array(this.words);
    this.perWidth = BANDS / width;
    this.perHeight = BANDS / height;
  }

  set(box: number, left: number, top: number, right: number, bottom: number): void {
    const { words } = this;
    const word = box >> 5;
    const bit = 1 << (box & 31);
    // From this band on, whatever begins there begins behind the box; up to the other, whatever ends there ends before.
    const behind = Math.ceil(right * this.perWidth);
    const before = Math.floor(left * this.perWidth) - 1;
    const under = Math.ceil(bottom * this.perHeight);
    const over = Math.floor(top * this.perHeight) - 1;
    for (let band = 0, at = word; band < BANDS; band++, at += words) {
      this.leftOf[at] = band >= behind ? this.leftOf[at]! | bit : this.leftOf[at]! & ~bit;
      this.rightOf[at] = band <= before ? this.rightOf[at]! | bit : this.rightOf[at]! & ~bit;
      this.above[at] = band >= under ? this.above[at]! | bit : this.above[at]! & ~bit;
      this.below[at] = band <= over ? this.below[at]! | bit : this.below[at]! & ~bit;
    }
  }

  find(left: number, top: number, right: number, bottom: number): void {
    const { words, near, leftOf, rightOf, above, below } = this;
    const a = bandAt(left * this.perWidth) * words;
    const b = bandAt(right * this.perWidth) * words;
    const c = bandAt(top * this.perHeight) * words;
    const d = bandAt(bottom * this.perHeight) * words;
    for (let w = 0; w < words; w++) near[w] = ~(leftOf[a + w]! | rightOf[b + w]! | above[c + w]! | below[d + w]!);
  }
}

function bandAt(position: number): number {
  const band = position | 0;
  return band < 0 ? 0 : band < BANDS ? band : BANDS - 1;
}
