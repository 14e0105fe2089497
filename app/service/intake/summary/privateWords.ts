/**
 * The last look at a summary before it leaves: texts that hold a path, or a word of this computer's folders and files,
 * are taken out. Customers' names and numbers stand in those.
 */
import { phoneTokensOf } from '../../../shared/intake/receivedNames.ts';
import { code, type Fields, fields, list } from './shapes.ts';

const text = (value: unknown) => (typeof value === 'string' ? value.trim() : '');
/** Times of day in folder names, and numbers, are nobody's name. */
const isTimeOrNumber = (word: string) => /^(\d+|\d{1,2}_\d\d_\d\d)$/.test(word);
const isPlainLatin = (word: string) => /^[\x20-\x7e]*$/.test(word);
const loose = (words: string) => words.toLowerCase().replace(/[^\p{L}\p{N}]/gu, '');
/** Letters that a Mac writes in parts are the same letters. */
const comparable = (words: string) => words.normalize('NFC').toLowerCase();

/** As they are to be compared. */
export function forbiddenTokens(record: Fields, saveFolder: string | null): string[] {
  const local = fields(record['local']) ?? {};
  const product = text(fields(record['source'])?.['product_label']);
  const words = new Set<string>();
  const add = (value: unknown, shortest = 2) => {
    const word = text(value);
    // Two or three Latin letters occur in the names of many fonts.
    const least = isPlainLatin(word) ? Math.max(4, shortest) : shortest;
    if (word.length >= least && word !== product && !isTimeOrNumber(word)) words.add(comparable(word));
  };

  for (const path of ['file_path', 'folder', 'final_output', 'received_path']) add(local[path]);
  for (const name of [local['file_name'], ...list(local['archive_members'])]) {
    add(name);
    add(text(name).replace(/\.[^./\\]{1,8}$/, ''), 4);
  }
  for (const segment of customerSegments(text(local['folder']), saveFolder)) {
    for (const phone of phoneTokensOf(segment)) words.add(phone);
    if (isProduct(segment, product)) continue;
    add(segment);
    add(segment.replace(/(\s*\([\d-]{7,}\)|-\d{4})\s*$/, '')); // The whole name: each part of it may be too short.
    const pieces = segment.split(/[-_\s]+/);
    if (pieces.length > 1) for (const piece of pieces) add(piece);
  }
  add(saveFolder);
  return [...words];
}

/** Of the folder below the one for all customers. */
function customerSegments(folder: string, saveFolder: string | null): string[] {
  const root = saveFolder?.replace(/[/\\]+$/, '');
  const isBelow = root && folder.toLowerCase().startsWith(root.toLowerCase());
  const segments = (isBelow ? folder.slice(root.length) : folder).split(/[/\\]/).filter(Boolean);
  return root ? segments : segments.slice(-3);
}

/** The product is told by name anyway; its folder may have been cut short. */
function isProduct(segment: string, product: string): boolean {
  const [own, label] = [loose(segment), loose(product)];
  return own === label || (own.length >= 8 && label.startsWith(own));
}

const PATH = /[a-z]:[/\\]|\\\\|[/\\](users|home)[/\\]/i;
const PHONE_DIGITS = /^\d{7,}$/;

/** Their values are words of this system's own, in which a short name may happen to stand. */
const VOCABULARY = new Set([
  ...['code', 'level', 'verdict', 'status', 'error_code', 'stage', 'kind', 'where', 'rule', 'fix', 'fixes'],
  ...['first_code', 'pc_fail', 'pc_ext', 'deep_check', 'sample_reason', 'channel', 'decision', 'engine', 'print_copy'],
  ...['method', 'profile_issue', 'resend_reason'],
]);

/** Takes them out and answers where they stood. */
export function scrubForbidden(tree: Record<string, unknown>, words: readonly string[]): string[] {
  const dropped: string[] = [];
  // Also with other separators, and with the country's code in place of the zero.
  const phones = words.filter((word) => PHONE_DIGITS.test(word)).map((digits) => digits.replace(/^0/, ''));
  const isBad = (value: string, key: string) => {
    if (PATH.test(value)) return true;
    if (VOCABULARY.has(key) && code(value)) return false;
    const [written, digits] = [comparable(value), value.replace(/\D/g, '')];
    return words.some((word) => written.includes(word)) || phones.some((phone) => digits.includes(phone));
  };
  const walk = (node: unknown, key: string, place: string): boolean => {
    if (typeof node === 'string') {
      if (!isBad(node, key)) return true;
      dropped.push(place);
      return false;
    }
    if (Array.isArray(node)) {
      for (let index = node.length - 1; index >= 0; index--) {
        if (!walk(node[index], key, `${place}[${index}]`)) node.splice(index, 1);
      }
    } else if (typeof node === 'object' && node !== null) {
      const record = node as Record<string, unknown>;
      for (const [name, entry] of Object.entries(record)) {
        if (!walk(entry, name, `${place}.${name}`)) delete record[name];
      }
    }
    return true;
  };
  walk(tree, '', '$');
  return dropped;
}
