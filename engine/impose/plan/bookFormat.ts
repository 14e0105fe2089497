import { findStandardSize, sameSize } from '../../../app/shared/impose/bookSizes.ts';
import type { Extent, ImposeDetect, ImposeEnginePreset } from '../../../app/shared/impose/imposeCommand.ts';
import type { BookPage } from '../book.ts';
import { edgesAround, extentOf, growthInto } from './areas.ts';
import { findPageSize, MOST_BLEED_MM, type PageSize } from './pageSize.ts';

/** How large the pages of a book are, and the cells for them. */
export interface BookFormat {
  cell: Extent;
  /** How much is printed around the cells. */
  bleed: number;
  /** What pages of the usual size grow by; 1: they stay as they are. */
  scale: number;
  /** Of each page of the book. */
  sizes: PageSize[];
  /** The numbers of the pages of the usual size. */
  usual: ReadonlySet<number>;
  /** That size, when only the user can say what becomes of it. */
  unknown: Extent | null;
  detect: ImposeDetect;
}

/** The pages of scanned books are cut by hand. */
const SAME_SCAN_MM = 1.5;

export function findBookFormat(pages: readonly BookPage[], preset: ImposeEnginePreset): BookFormat {
  const sizes = pages.map((page) => findPageSize(page, preset.trim));
  const groups = groupPages(pages, sizes);
  const usual = groups.reduce((largest, group) => (group.pages.length > largest.pages.length ? group : largest));
  const { visible, isScan, size } = usual.typical;

  const isUnknown = size.isUnknown === true;
  const choice = isUnknown ? preset.size_choice : null;
  const cell = isUnknown ? extentOf(choice === 'original' ? visible : preset.trim) : size.finished;
  const scale = choice === 'fit' ? growthInto(cell, visible) : 1;

  // What reaches beyond a size that the user has set or chosen is bleed.
  const isCut = isUnknown && (choice ?? (size.code === 'preset' ? 'center' : null)) === 'center';
  const cutOff = isCut ? Math.max(visible.w - cell.w, visible.h - cell.h) / 2 : 0;
  const bleed = Math.min(preset.trim.bleed, Math.max(0, cutOff, ...sizes.map(widestBleed)));
  const toldBleed = size.code === 'preset' ? preset.trim.bleed : size.bleed > MOST_BLEED_MM ? bleed : size.bleed;
  const name = findStandardSize(cell)?.name ?? null;
  return {
    cell,
    bleed,
    scale,
    sizes,
    usual: new Set(usual.pages),
    unknown: isUnknown ? visible : null,
    detect: {
      base: { ...cell, size: name, source: size.code, bleed: toldBleed },
      groups: groups.map(({ typical, pages }) => ({ ...typical.size.finished, pages })),
      scan: isScan,
      reason: {
        code: size.code,
        visible: [visible.w, visible.h],
        trim: [cell.w, cell.h],
        size: name,
        bleed: toldBleed,
        choice,
        scale,
        scan: isScan,
        ...(size.code === 'preset' && { mismatch: isUnknown }),
      },
    },
  };
}

/** The cover may bleed where the pages within don't. */
const widestBleed = ({ trim, printable }: PageSize) => Math.max(...Object.values(edgesAround(trim, printable)));

/** Pages that are all alike. */
interface Kind {
  visible: Extent;
  isScan: boolean;
  size: PageSize;
  pages: number[];
}

interface Group {
  pages: number[];
  /** What most of them are like. */
  typical: Kind;
}

/** Pages of one finished size. Scans may differ a little from one to the next. */
function groupPages(pages: readonly BookPage[], sizes: readonly PageSize[]): Group[] {
  const kinds = new Map<string, Kind>();
  pages.forEach(({ visible, isScan, trim }, at) => {
    const size = sizes[at]!;
    const kind = { visible, isScan: isScan && !trim, size, pages: [] };
    const key = [size.code, kind.isScan, size.trim.w.toFixed(1), size.trim.h.toFixed(1), size.bleed.toFixed(1)].join();
    if (!kinds.has(key)) kinds.set(key, kind);
    kinds.get(key)!.pages.push(at + 1);
  });

  let groups: Kind[][] = [];
  for (const kind of kinds.values()) {
    const same = groups.filter((group) => group.some((other) => isSameSize(kind, other)));
    groups = [...groups.filter((group) => !same.includes(group)), [...same.flat(), kind]];
  }
  return groups
    .map((group) => ({
      pages: group.flatMap((kind) => kind.pages).sort((one, other) => one - other),
      typical: typicalOf(group),
    }))
    .sort((one, other) => one.pages[0]! - other.pages[0]!);
}

function isSameSize(one: Kind, other: Kind): boolean {
  const tolerance = one.isScan && other.isScan ? SAME_SCAN_MM : undefined;
  return sameSize(one.size.finished, other.size.finished, tolerance);
}

/** A size that is known tells more than one that is near it. */
function typicalOf(group: readonly Kind[]): Kind {
  const known = group.filter(({ size }) => !size.isUnknown);
  return (known.length ? known : group).reduce((most, kind) => (kind.pages.length > most.pages.length ? kind : most));
}
