/** Makes small colour profiles, so that tests and measurements need none of a real press. */
export interface SampleProfile {
  /**
   * Used only without `texts`.
   */
  description?: string;
  /** Texts by language and country code make a version 4 profile. */
  texts?: Record<string, string>;
  /**
   * Needs four characters, as does `colorSpace`: they are written in one run, and another length
   * would shift what follows.
   */
  deviceClass?: string;
  /**
   * Changes the header alone; the tables are still built for four inks.
   */
  colorSpace?: string;
}

type Triple = [number, number, number];

/** A CMYK press with plain inks; it can be converted from and to. */
export function sampleProfile(options: SampleProfile = {}): Buffer {
  const { description = 'Sample Press', texts, deviceClass = 'prtr', colorSpace = 'CMYK' } = options;
  // Two steps give 2 ** 4 = 16 grid points, the corners. Cyan 1 without other inks makes red 0,
  // green 1 and blue 1.
  const toLab = table('4 to 3', 2, ([c, m, y, k]) => labOf([c!, m!, y!].map((ink) => (1 - ink) * (1 - k!)) as Triple));
  const toInks = table('3 to 4', 9, (lab) => inksOf(rgbOf(lab as Triple)));
  const tags: [string, Buffer][] = [
    ['desc', texts ? localized(texts) : plain(description)],
    ['cprt', Buffer.from('text\0\0\0\0Public domain\0', 'latin1')],
    ['wtpt', whitePoint()],
    ...['A2B0', 'A2B1', 'A2B2'].map((name): [string, Buffer] => [name, toLab]),
    ...['B2A0', 'B2A1', 'B2A2'].map((name): [string, Buffer] => [name, toInks]),
  ];
  // A count, then 12 bytes for each tag: name, offset and length.
  const tagTable = Buffer.alloc(4 + 12 * tags.length);
  tagTable.writeUInt32BE(tags.length);
  const body: Buffer[] = [];
  // Offsets count from the start of the file. Nine tags take 4 + 108 bytes, so the first data
  // begins at 240.
  let end = 128 + tagTable.length;
  for (const [index, [name, data]] of tags.entries()) {
    tagTable.write(name, 4 + 12 * index, 'latin1');
    tagTable.writeUInt32BE(end, 8 + 12 * index);
    tagTable.writeUInt32BE(data.length, 12 + 12 * index);
    // Fills up to a multiple of four: 90 bytes get 2 more, 48 get none. The tag table keeps the
    // unpadded length.
    const padding = Buffer.alloc(-data.length & 3);
    body.push(data, padding);
    end += data.length + padding.length;
  }
  const header = Buffer.alloc(128);
  // The total size is known only after the loop.
  header.writeUInt32BE(end);
  header.writeUInt32BE(texts ? 0x04300000 : 0x02100000, 8);
  header.write(`${deviceClass}${colorSpace}Lab `, 12, 'latin1');
  for (const [index, part] of [2024, 1, 1].entries()) header.writeUInt16BE(part, 24 + 2 * index);
  header.write('acsp', 36, 'latin1');
  // Skips the eight bytes of type and reserve, leaving the three numbers.
  whitePoint().copy(header, 68, 8);
  return Buffer.concat([header, tagTable, ...body]);
}

const D50: Triple = [0.9642, 1, 0.8249];

/** A table of 8-bit values between straight curves; every channel runs from 0 to 1, the last one fastest. */
function table(channels: '4 to 3' | '3 to 4', steps: number, valueAt: (input: number[]) => number[]): Buffer {
  const [inputs, outputs] = channels === '4 to 3' ? [4, 3] : [3, 4];
  const header = Buffer.alloc(48);
  header.write('mft1', 'latin1');
  header.set([inputs, outputs, steps], 8);
  // The diagonal of a 3 by 3 matrix in 16.16 fixed point, where 65536 is 1: it changes nothing.
  for (const place of [12, 28, 44]) header.writeInt32BE(65536, place);
  const curve = Uint8Array.from({ length: 256 }, (_, value) => value);
  const grid: number[] = [];
  for (let point = 0; point < steps ** inputs; point++) {
    // Reads `point` as digits in base `steps`, the first channel highest. With 9 steps and three
    // inputs, 100 is 1, 2, 1 and gives 0.125, 0.25, 0.125.
    const input = Array.from(
      { length: inputs },
      (_, channel) => (Math.floor(point / steps ** (inputs - 1 - channel)) % steps) / (steps - 1),
    );
    // Clamped first, as a byte would wrap round beyond 255.
    grid.push(...valueAt(input).map((value) => Math.round(Math.min(1, Math.max(0, value)) * 255)));
  }
  return Buffer.concat([header, ...Array(inputs).fill(curve), Buffer.from(grid), ...Array(outputs).fill(curve)]);
}

/** Linear RGB to Lab; the lightness and both colour axes scaled to 0 to 1. */
function labOf([r, g, b]: Triple): Triple {
  const xyz = [
    0.4360747 * r + 0.3850649 * g + 0.1430804 * b,
    0.2225045 * r + 0.7168786 * g + 0.0606169 * b,
    0.0139322 * r + 0.0971045 * g + 0.7141733 * b,
  ];
  const [x, y, z] = xyz.map((value, index) => {
    const share = value / D50[index]!;
    // Near black a straight line replaces the cube root; both meet at the threshold, so there is
    // no jump.
    return share > 216 / 24389 ? Math.cbrt(share) : (24389 / 27) * (share / 116) + 16 / 116;
  }) as Triple;
  // Shifted by 128 so that negative axes fit: a neutral grey has 128 / 255 on both.
  return [(116 * y - 16) / 100, (500 * (x - y) + 128) / 255, (200 * (y - z) + 128) / 255];
}

/**
 * Undoes labOf step by step; 6 / 29 is the cube root of its threshold. Colours outside this RGB
 * are clamped to its edge.
 */
function rgbOf([lightness, a, b]: Triple): Triple {
  const middle = (lightness * 100 + 16) / 116;
  const [x, y, z] = [middle + (a * 255 - 128) / 500, middle, middle - (b * 255 - 128) / 200].map((value, index) => {
    const share = value > 6 / 29 ? value ** 3 : (116 * value - 16) / (24389 / 27);
    return share * D50[index]!;
  }) as Triple;
  return [
    3.1338561 * x - 1.6168667 * y - 0.4906146 * z,
    -0.9787684 * x + 1.9161415 * y + 0.033454 * z,
    0.0719453 * x - 0.2289914 * y + 1.4052427 * z,
  ].map((value) => Math.min(1, Math.max(0, value))) as Triple;
}

/**
 * Black takes what all three channels lack, the inks the rest: 0.5, 0.25, 0.5 gives inks 0, 0.5, 0
 * and black 0.5. Full black would divide by zero, so its inks are set to 0.
 */
function inksOf(rgb: Triple): number[] {
  const black = 1 - Math.max(...rgb);
  return [...rgb.map((value) => (black < 1 ? 1 - value / (1 - black) : 0)), black];
}

function whitePoint(): Buffer {
  const data = Buffer.alloc(20);
  data.write('XYZ ', 'latin1');
  // 0.9642 is stored as 63190.
  for (const [index, value] of D50.entries()) data.writeInt32BE(Math.round(value * 65536), 8 + 4 * index);
  return data;
}

function plain(text: string): Buffer {
  const length = Buffer.alloc(4);
  // Counts the closing zero too: "Sample Press" gives 13. This takes one byte for each character.
  length.writeUInt32BE(text.length + 1);
  // After the plain text follow an empty Unicode and an empty Macintosh form of fixed size.
  return Buffer.concat([Buffer.from('desc\0\0\0\0', 'latin1'), length, Buffer.from(`${text}\0`), Buffer.alloc(78)]);
}

function localized(texts: Record<string, string>): Buffer {
  const records = Object.entries(texts);
  // The strings follow the records: with two records the first starts at 40.
  const head = Buffer.alloc(16 + 12 * records.length);
  head.write('mluc', 'latin1');
  head.writeUInt32BE(records.length, 8);
  head.writeUInt32BE(12, 12);
  const strings: Buffer[] = [];
  let end = head.length;
  for (const [index, [language, text]] of records.entries()) {
    // The format wants UTF-16 with the high byte first.
    const string = Buffer.from(text, 'utf16le').swap16();
    // The key fills four bytes, such as enUS.
    head.write(language, 16 + 12 * index, 'latin1');
    head.writeUInt32BE(string.length, 20 + 12 * index);
    head.writeUInt32BE(end, 24 + 12 * index);
    strings.push(string);
    end += string.length;
  }
  return Buffer.concat([head, ...strings]);
}
