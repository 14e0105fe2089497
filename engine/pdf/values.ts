/**
 * PDF values as plain data: a name is text with its slash (`/DeviceCMYK`), a string is its bytes,
 * a dictionary a plain record whose keys have no slash.
 */
export type PdfValue = number | boolean | null | string | Uint8Array | Reference | PdfValue[] | PdfDictionary;

export interface PdfDictionary {
  [key: string]: PdfValue | undefined;
}

/** Points at an object of the same file. */
export class Reference {
  constructor(readonly number: number) {}
}

const NOT_PLAIN_IN_NAMES = /[^!-~]|[#%()/<>[\]{}]/g;

/** The value as it stands in a file. A record's undefined entries are left out. */
export function writeValue(value: PdfValue): string {
  if (typeof value === 'number') return writeNumber(value);
  if (typeof value === 'string') return writeName(value.slice(1));
  if (value === null || typeof value === 'boolean') return String(value);
  if (value instanceof Uint8Array) return `<${Buffer.from(value).toString('hex')}>`;
  if (value instanceof Reference) return `${value.number} 0 R`;
  if (Array.isArray(value)) return `[${value.map(writeValue).join(' ')}]`;
  const entries = Object.entries(value).map(([key, entry]) =>
    entry === undefined ? '' : `${writeName(key)} ${writeValue(entry)}`,
  );
  return `<<${entries.join('')}>>`;
}

/** Fixed-point notation, since files know no exponents, with the six digits that readers work with at least. */
export function writeNumber(value: number): string {
  if (!Number.isFinite(value)) throw new RangeError(`${value} cannot stand in a PDF`);
  if (Number.isInteger(value)) return value.toFixed(0);
  const digits = value.toFixed(Math.abs(value) < 1 ? 10 : 5);
  return digits.replace(/\.?0+$/, '').replace(/^-0$/, '0');
}

export function writeNumbers(...values: number[]): string {
  return values.map(writeNumber).join(' ');
}

/**
 * Older programs write Korean names in an encoding of their own. Their bytes travel as half characters, which no
 * text has, so that a name is written as it was read.
 */
const STRAY_BYTES = 0xdc00;
const HAS_STRAY_BYTES = /[\udc80-\udcff]/;
export const toStrayByte = (byte: string) => String.fromCharCode(STRAY_BYTES + byte.charCodeAt(0));

function writeName(name: string): string {
  const plain = Buffer.from(name, HAS_STRAY_BYTES.test(name) ? 'latin1' : 'utf8').toString('latin1');
  return `/${plain.replace(NOT_PLAIN_IN_NAMES, (char) => `#${char.charCodeAt(0).toString(16).padStart(2, '0')}`)}`;
}

/** Text that people read (a title, a layer's name), in any language. */
export function textString(text: string): Uint8Array {
  return Buffer.from(`\ufeff${text}`, 'utf16le').swap16();
}
