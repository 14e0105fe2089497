import { crc32 } from 'node:zlib';
import iconv from 'iconv-lite';
import type { Entry } from 'yauzl';

const UNICODE_PATH = 0x7075;

/**
 * The names of an archive's entries. Old packers of Korean Windows write theirs in code page 949 and do not say so,
 * and macOS does not mark its UTF-8 either.
 */
export function decodeNames(entries: readonly Entry[]): string[] {
  const names = entries.map((entry) => unicodeName(entry) ?? entry.fileNameRaw);
  // Some Korean words are valid UTF-8 by chance, as letters of other alphabets. Their neighbours tell.
  const isOldKorean = names.some((name) => fromUtf8(name) === undefined);
  return names.map((name) => {
    const text = fromUtf8(name);
    const isCertain = text !== undefined && (!isOldKorean || /^[\0-\x7f]*$|[\u0800-\uffff]/.test(text));
    return (isCertain ? text : iconv.decode(name, 'cp949')).normalize('NFC');
  });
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
