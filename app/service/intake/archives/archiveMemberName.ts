import { sanitizeFileName } from '../../../shared/intake/cleanNames.ts';
import type { OrderIdentity } from '../../../shared/intake/receivedFile.ts';
import { intakeReceiveName } from '../../../shared/intake/receivedNames.ts';
import { shortenMiddle } from './shortenMiddle.ts';

/** Of the whole path, in UTF-16 units, as Windows counts it. */
const LONGEST_PATH = 200;
/** For what a name gets later: a copy's number, a page count, the ending of a fixed copy. */
const ROOM_FOR_ENDINGS = 14;
const LEAST_OWN_NAME = 12;

/**
 * The name that an unpacked file is to get in the customer's folder. An archive's folders are not made there: they
 * become part of the name.
 */
export function archiveMemberName(entryName: string, identity: OrderIdentity | null, folder: string): string {
  const name = intakeReceiveName(sanitizeFileName(entryName) || 'unnamed', identity);

  const tag = identity?.fileTag;
  const isBehind = identity?.nameOrder === 'suffix';
  const head = tag && !isBehind ? `${tag}_` : '';
  const tail = (tag && isBehind ? `_${tag}` : '') + (/\.[^./\\]{1,10}$/.exec(name)?.[0] ?? '');
  const room = LONGEST_PATH - (folder.length + 1) - ROOM_FOR_ENDINGS;
  return shortenMiddle(name, Math.max(room, head.length + tail.length + LEAST_OWN_NAME), { head, tail });
}
