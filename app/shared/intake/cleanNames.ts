/** Names that customers, clients and the web service chose, made fit for files and folders. */

const { process } = globalThis as { process?: { platform?: string } };

/**
 * No system stores a name longer than 255. What is left of them here is for all that a name may get later: page count,
 * number, the endings of copies, of their records and of unfinished files.
 */
const LONGEST_NAME = 180;

/** For a part of a name that must leave room for the others. */
export const HALF_NAME = LONGEST_NAME / 2;

const MOST_SEGMENT_CHARACTERS = 60;

/** Names that stand for devices on Windows, with any extension: nothing can be stored under them. */
const DEVICE = /^(con|prn|aux|nul|(com|lpt)[0-9¹²³])(\s*\..*)?$/i;

const encoder = new TextEncoder();

/** As the system measures a name: Windows by its characters, others by its bytes in UTF-8. */
export function nameLength(name: string): number {
  return process?.platform === 'win32' ? name.length : encoder.encode(name).length;
}

/** By how much a name can still grow. */
export function roomLeft(name: string): number {
  return LONGEST_NAME - nameLength(name);
}

/** The beginning of a text, with no dot and no blank behind it: Windows drops them from names. */
export function cutText(text: string, { characters = Number.POSITIVE_INFINITY, length = Number.POSITIVE_INFINITY }) {
  let end = 0;
  let size = 0;
  let count = 0;
  for (const character of text) {
    count += 1;
    size += nameLength(character);
    if (count > characters || size > length) break;
    end += character.length;
  }
  return end === text.length ? text : withoutEnd(text.slice(0, end));
}

/** The name itself, or one that is short enough: its extension stays. */
export function fitFileName(name: string): string {
  if (roomLeft(name) >= 0) return name;
  const extension = /\.[^.\\/]{1,10}$/.exec(name)?.[0] ?? '';
  return cutText(name.slice(0, name.length - extension.length), { length: roomLeft(extension) }) + extension;
}

/** Signs that turn the direction of reading: with one of them "menu fdp.exe" is read as "menu exe.pdf". */
const TURNS = /[\u061C\u200E\u200F\u202A-\u202E\u2066-\u2069]/g;

/** One name that no file system takes for a path; empty when nothing is left of it. */
export function sanitizeFileName(name: unknown): string {
  const given = String(name ?? '');
  if (given === '/') return '';
  let clean = given
    .normalize('NFC')
    .replace(TURNS, '')
    .replace(/[<>:/\\|?*"\x00-\x1f]/g, '_');
  // A wide blank behind dots hides them from the first round, and ".." would lead out of the folder.
  for (let before = ''; clean !== before; ) {
    before = clean;
    clean = withoutEnd(clean).trim();
  }
  return fitFileName(DEVICE.test(clean) ? `_${clean}` : clean);
}

const EMOJI =
  /\p{Extended_Pictographic}\uFE0F|\p{Emoji_Presentation}|(?=[\u{10000}-\u{10FFFF}])\p{Extended_Pictographic}|\p{Emoji_Modifier}|\p{Regional_Indicator}/gu;
const INVISIBLE =
  /[\u200D-\u200F\u061C\u200B\u202A-\u202E\u2060\u2066-\u2069\uFEFF]|\uFE0E|\uFE0F|\u20E3|[\u{E0020}-\u{E007F}]/gu;
const CONTROL = /(?![\t\n\v\f\r])\p{Cc}/gu;

/** A segment of a customer's folder: the same text always gives the same one, so that it is found again. */
export function sanitizeFolderName(name: unknown, characters = MOST_SEGMENT_CHARACTERS): string {
  const clean = String(name ?? '')
    .normalize('NFC')
    .replace(EMOJI, '')
    .replace(INVISIBLE, '')
    .replace(CONTROL, '')
    .replace(/\s+/g, ' ')
    .replace(/[<>:/\\|?*"]/g, '_')
    .replace(/^[. ]+/, '');
  const segment = cutText(withoutEnd(clean), { characters });
  return DEVICE.test(segment) ? cutText(`_${segment}`, { characters }) : segment;
}

export function withoutEnd(text: string): string {
  return text.replace(/[. ]+$/, '');
}

function decodeUrlPathname(path: string): string {
  try {
    return decodeURIComponent(path);
  } catch {
    return path; // No valid percent-encoding: it is meant as it stands.
  }
}

/** What a download is called: by its address, else by its announcement. Never empty. */
export function getDownloadFileName(
  signedUrl: string,
  message: Readonly<Record<string, unknown>>,
  now = Date.now(),
): string {
  const path = URL.canParse(signedUrl) ? new URL(signedUrl).pathname : '';
  const segment = (decodeUrlPathname(path) || path).split(/[/\\]/).findLast((part) => part !== '');
  const announced = message['file_name'] ?? message['filename'] ?? message['name'];
  return (
    sanitizeFileName(segment) || sanitizeFileName(announced) || sanitizeFileName(`download_${message['qk_id'] || now}`)
  );
}
