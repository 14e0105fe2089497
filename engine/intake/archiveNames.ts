import { crc32 } from 'node:zlib';
import iconv from 'iconv-lite';
import type { Entry } from 'yauzl';

const UNICODE_PATH = 0x7075;
/** A flag of an entry. */
const NAME_IS_UTF8 = 0x800;

/**
 * The names of an archive's entries. Old packers of Korean and Japanese Windows write theirs in its code page and do not
 * say so, and macOS does not mark its UTF-8 either.
 */
export function decodeNames(entries: readonly Entry[]): string[] {
  const names = entries.map((entry) => {
    const bytes = unicodeName(entry) ?? entry.fileNameRaw;
    const text = fromUtf8(bytes);
    const isMarked = bytes !== entry.fileNameRaw || (entry.generalPurposeBitFlag & NAME_IS_UTF8) !== 0;
    return { bytes, text, isCertain: text !== undefined && (isMarked || /^[\0-\x7f]*$|[\u0800-\uffff]/.test(text)) };
  });
  // Some Korean words are valid UTF-8 by chance, as letters of other alphabets. Their neighbours tell, or they do.
  const uncertain = names.filter(({ isCertain }) => !isCertain);
  const isOld = uncertain.some(({ bytes, text }) => text === undefined || KOREAN_WORD.test(bytes.toString('latin1')));
  const codePage = isJapanese(uncertain.map(({ bytes }) => bytes)) ? 'cp932' : 'cp949';
  return names.map(({ bytes, text, isCertain }) => {
    const isUtf8 = text !== undefined && (isCertain || !isOld);
    return (isUtf8 ? text : iconv.decode(bytes, codePage)).normalize('NFC');
  });
}

/** Of usual syllables in code page 949. In UTF-8 it would be one of accented letters only. */
const KOREAN_WORD = /(?<![a-z])([\xb0-\xc8][\xa1-\xfe])+(?![a-z\x80-\xff])/i;

/** Read as Korean, Japanese names consist of syllables that hardly any word has: their code has a low byte. */
function isJapanese(names: readonly Buffer[]): boolean {
  const letters = names.flatMap((name) => name.toString('latin1').match(/[\x81-\xfe][\x40-\xfe]/g) ?? []);
  const usual = letters.filter((letter) => /[\xa1-\xfe]{2}/.test(letter));
  return usual.length < letters.length / 2 && names.every((name) => !iconv.decode(name, 'cp932').includes('\uFFFD'));
}

/** Some packers add the name in UTF-8. It counts as long as no other program has renamed the entry since. */
function unicodeName({ fileNameRaw, extraFields }: Entry): Buffer | undefined {
  return extraFields
    .find(
      ({ id, data }) =>
        id === UNICODE_PATH && data.length > 5 && data[0] === 1 && data.readUInt32LE(1) === crc32(fileNameRaw),
    )
    ?.data.subarray(5);
}

function fromUtf8(bytes: Uint8Array): string | undefined {
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes);
  } catch {
    return undefined;
  }
}
