/*
 * Describes harmless repairs by kind, with their count and the pages concerned; nothing to mend
 * gives an empty list.
 */
import type { Finding } from '../../app/shared/intake/inspectCommand.ts';
import { entriesOf } from '../pdf/objects.ts';
import type { FoundPage } from './pageTree.ts';

type Repair = Finding<'benign_repairs'>['kinds'][number];

/** What every reader mends in the same way, so that it makes no difference in print. */
export function describeRepairs(
  mendedStreams: readonly number[],
  pages: readonly FoundPage[],
  isUnusedMisplaced: boolean,
): Repair[] {
  const repairs: Repair[] = [];
  if (mendedStreams.length) {
    const numbers = new Set(mendedStreams);
    const draws = ({ object }: FoundPage) => {
      const contents = object?.get('Contents');
      // `Contents` may be one stream or a list of streams, so both the object and its entries are
      // compared.
      return contents && [contents, ...entriesOf(contents)].some((stream) => numbers.has(stream.asIndirect()));
    };
    // The count covers all mended streams, though one that is no page content adds no page here.
    repairs.push({
      kind: 'stream_length',
      label: '데이터 길이 값이 틀림',
      count: mendedStreams.length,
      pages: pages.filter(draws).map(({ number }) => number),
    });
  }
  if (isUnusedMisplaced) {
    repairs.push({ kind: 'unused_object', label: '쓰지 않는 객체의 위치가 틀림', count: 1, pages: [] });
  }
  return repairs;
}
