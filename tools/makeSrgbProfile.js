// Writes app/assets/profiles/sRGB2014.icc: an sRGB profile of our own, free to be shipped and embedded.
// It is a version 2 matrix profile, which every program that handles print files can read.
import { writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { fileURLToPath, pathToFileURL } from 'node:url';

/** CIE 1931 chromaticities of sRGB. */
const RED = [0.64, 0.33];
const GREEN = [0.3, 0.6];
const BLUE = [0.15, 0.06];
const D65 = [0.3127, 0.329];
/** The white that all colours of a profile are related to, as the ICC format rounds it. */
const D50 = [0.9642, 1, 0.8249];
const BRADFORD = [
  [0.8951, 0.2664, -0.1614],
  [-0.7502, 1.7135, 0.0367],
  [0.0389, -0.0685, 1.0296],
];
const CURVE_POINTS = 1024;

export function srgbProfile() {
  const [red, green, blue] = colorantsUnderD50();
  const curve = toneCurve();
  return profile([
    ['desc', description('sRGB2014')],
    ['cprt', text('Public domain')],
    ['wtpt', xyz(D50)],
    ['rXYZ', xyz(red)],
    ['gXYZ', xyz(green)],
    ['bXYZ', xyz(blue)],
    ['rTRC', curve],
    ['gTRC', curve],
    ['bTRC', curve],
  ]);
}

/** XYZ of pure red, green and blue, carried over from daylight to the white of the profile. */
function colorantsUnderD50() {
  const primaries = transpose([RED, GREEN, BLUE].map(toXyz));
  const white = toXyz(D65);
  const shares = apply(invert(primaries), white);
  const underD65 = primaries.map((row) => row.map((value, i) => value * shares[i]));

  const from = apply(BRADFORD, white);
  const to = apply(BRADFORD, D50);
  const scaled = BRADFORD.map((row, i) => row.map((value) => (value * to[i]) / from[i]));
  return transpose(multiply(multiply(invert(BRADFORD), scaled), underD65));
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

// ---- Small matrices as lists of rows ----------------------------------------------------------

/** @param {number[]} chromaticity */
function toXyz([x, y]) {
  return [x / y, 1, (1 - x - y) / y];
}

/** @param {number[][]} m */
function transpose(m) {
  return m[0].map((_, column) => m.map((row) => row[column]));
}

/** @param {number[][]} m @param {number[]} v */
function apply(m, v) {
  return m.map((row) => row.reduce((sum, value, i) => sum + value * v[i], 0));
}

/** @param {number[][]} a @param {number[][]} b */
function multiply(a, b) {
  return transpose(transpose(b).map((column) => apply(a, column)));
}

/** @param {number[][]} m */
function invert([[a, b, c], [d, e, f], [g, h, i]]) {
  const determinant = a * (e * i - f * h) - b * (d * i - f * g) + c * (d * h - e * g);
  return [
    [e * i - f * h, c * h - b * i, b * f - c * e],
    [f * g - d * i, a * i - c * g, c * d - a * f],
    [d * h - e * g, b * g - a * h, a * e - b * d],
  ].map((row) => row.map((value) => value / determinant));
}

if (import.meta.url === pathToFileURL(process.argv[1] ?? '').href) {
  const root = dirname(dirname(fileURLToPath(import.meta.url)));
  writeFileSync(join(root, 'app/assets/profiles/sRGB2014.icc'), srgbProfile());
}
