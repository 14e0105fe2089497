import { cutText, fitFileName, roomLeft, withoutEnd } from './cleanNames.ts';
import { defuseCustomerStem, looksLikeQkOutput } from './madeNames.ts';
import type { OrderIdentity } from './receivedFile.ts';

const MOST_CHARACTERS = 100;
const CUSTOMERS_MARK = '(고객)';

/**
 * The name under which a received file is stored, as far as it is free: with the customer's tag, where there is one, and
 * never like the name of a file that the system makes. Only the customer's own part is ever shortened.
 */
export function intakeReceiveName(
  cleanName: string,
  identity: Pick<OrderIdentity, 'fileTag' | 'who' | 'doubiraTitle' | 'nameOrder'> | null,
): string {
  const dot = cleanName.lastIndexOf('.');
  const ext = dot > 0 ? cleanName.slice(dot) : '';
  const given = dot > 0 ? cleanName.slice(0, dot) : cleanName;
  const tag = identity?.fileTag || identity?.who || '';
  const { core, tail } = (identity && untagged(given, [tag, identity.who, identity.doubiraTitle])) || {
    core: given,
    tail: '',
  };
  const customersPart = defuseCustomerStem(core);

  const compose = (part: string) => {
    if (!tag) return part + tail + ext;
    return (identity?.nameOrder === 'suffix' ? `${part}_${tag}${tail}` : `${tag}_${part}${tail}`) + ext;
  };
  const fitted = (mark: string) => {
    const others = compose(mark);
    const characters = tag ? Math.max(1, MOST_CHARACTERS - [...others].length) : Number.POSITIVE_INFINITY;
    const part = cutText(tag ? withoutEnd(customersPart) : customersPart, { characters, length: roomLeft(others) });
    return fitFileName(compose((part || [...customersPart][0] || (tag && '_')) + mark));
  };
  const name = fitted('');
  return looksLikeQkOutput(name) ? fitted(CUSTOMERS_MARK) : name;
}

/** A file that comes back with the customer's tag, in either place and form: what is the customer's, and what follows the tag. */
function untagged(stem: string, tags: readonly string[]): { core: string; tail: string } | null {
  const tail = String.raw`((?:_\d+p)?(?: \(\d+\))?)$`;
  for (const tag of new Set(tags.filter(Boolean))) {
    const literal = tag.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&');
    const found =
      new RegExp(`^(.*)_${literal}${tail}`, 's').exec(stem) ?? new RegExp(`^${literal}_(.*?)${tail}`, 's').exec(stem);
    if (found) return { core: found[1] ?? '', tail: found[2] ?? '' };
  }
  return null;
}

/** The phone number at the end of a customer's folder, in each form in which a text could give it away. */
export function phoneTokensOf(segment: string): string[] {
  const number = /\(([\d-]{7,})\)\s*$/.exec(segment)?.[1];
  if (!number) return [];
  const digits = number.replace(/\D/g, '');
  return digits.length >= 7 ? [...new Set([number, digits])] : [number];
}
