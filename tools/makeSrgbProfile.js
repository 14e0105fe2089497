// Writes app/assets/profiles/sRGB2014.icc: an sRGB profile of our own, free to be shipped and embedded.
// It is a version 2 matrix profile, which every program that handles print files can read.
import { writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';

/** The white that all colours of a profile are related to. */
const D50 = [0.9642, 1, 0.8249];
/** XYZ of pure red, green and blue as IEC 61966-2-1 defines them, adapted from daylight to that white (Bradford). */
const RED = [0.4360747, 0.2225045, 0.0139322];
const GREEN = [0.3850649, 0.7168786, 0.0971045];
const BLUE = [0.1430804, 0.0606169, 0.7141733];
const CURVE_POINTS = 1024;

function srgbProfile() {
  const curve = toneCurve();
  return profile([
    ['desc', description('sRGB2014')],
    ['cprt', text('Public domain')],
    ['wtpt', xyz(D50)],
    ['rXYZ', xyz(RED)],
    ['gXYZ', xyz(GREEN)],
    ['bXYZ', xyz(BLUE)],
    ['rTRC', curve],
    ['gTRC', curve],
    ['bTRC', curve],
  ]);
}

function toneCurve() {
  const data = Buffer.alloc(12 + 2 * CURVE_POINTS);
  data.write('curv', 'latin1');
  data.writeUInt32BE(CURVE_POINTS, 8);
  for (let i = 0; i < CURVE_POINTS; i++) {
    const value = i / (CURVE_POINTS - 1);
    const linear = value <= 0.04045 ? value / 12.92 : ((value + 0.055) / 1.055) ** 2.4;
    data.writeUInt16BE(Math.round(linear * 65535), 12 + 2 * i);
  }
  return data;
}

// ---- The file format --------------------------------------------------------------------------

/** @param {[string, Buffer][]} tags tags with the same data share it */
function profile(tags) {
  const table = Buffer.alloc(4 + 12 * tags.length);
  table.writeUInt32BE(tags.length);
  const places = new Map();
  /** @type {Buffer[]} */
  const blocks = [];
  let end = 128 + table.length;
  tags.forEach(([name, data], i) => {
    if (!places.has(data)) {
      places.set(data, end);
      blocks.push(data, Buffer.alloc(-data.length & 3));
      end += data.length + (-data.length & 3);
    }
    table.write(name, 4 + 12 * i, 'latin1');
    table.writeUInt32BE(places.get(data), 8 + 12 * i);
    table.writeUInt32BE(data.length, 12 + 12 * i);
  });

  const header = Buffer.alloc(128);
  header.writeUInt32BE(end);
  header.writeUInt32BE(0x02100000, 8); // version 2.1
  header.write('mntrRGB XYZ ', 12, 'latin1');
  [2014, 1, 1].forEach((part, i) => void header.writeUInt16BE(part, 24 + 2 * i));
  header.write('acsp', 36, 'latin1');
  xyz(D50).copy(header, 68, 8);
  return Buffer.concat([header, table, ...blocks]);
}

/** @param {number[]} values */
function xyz(values) {
  const data = Buffer.alloc(20);
  data.write('XYZ ', 'latin1');
  values.forEach((value, i) => void data.writeInt32BE(Math.round(value * 65536), 8 + 4 * i));
  return data;
}

/** @param {string} value */
function text(value) {
  return Buffer.from(`text\0\0\0\0${value}\0`, 'latin1');
}

/** @param {string} value */
function description(value) {
  const length = Buffer.alloc(4);
  length.writeUInt32BE(value.length + 1);
  // After the plain text follow an empty Unicode and an empty Macintosh form of fixed size.
  return Buffer.concat([Buffer.from('desc\0\0\0\0', 'latin1'), length, Buffer.from(`${value}\0`), Buffer.alloc(78)]);
}

const root = dirname(dirname(fileURLToPath(import.meta.url)));
writeFileSync(join(root, 'app/assets/profiles/sRGB2014.icc'), srgbProfile());
