import type { DoubiraSizeSource } from '../../app/shared/intake/coverSheet.ts';
import { perMM } from '../../app/shared/units.ts';

export type Size = [width: number, height: number];

/** What became of a PDF that has a say in the size. Sizes are in points, as readers show the pages. */
export type MeasuredPdf =
  | { sizes: Size[] }
  /** Its pages may not be what they seem. */
  | { excluded: 'page_count_mismatch' | 'pdfium_open_failed' }
  | { isUnreadable: true };

const A4: Size = [210 * perMM, 297 * perMM];

/** The size that most pages have, and how that came about. */
export function chooseSize(pdfs: readonly MeasuredPdf[]): { size: Size; source: DoubiraSizeSource } {
  const [chosen, ...tied] = mostVoted(pdfs.flatMap((pdf) => ('sizes' in pdf ? pdf.sizes : [])));
  const rule = tied[0] && (areaOf(chosen!) > areaOf(tied[0]) ? 'larger_area' : 'first_seen');
  return {
    size: chosen?.size ?? A4,
    source: {
      choice: chosen ? { mm: chosen.mm, pages: chosen.pages, rule: rule ?? null, tie: tied.map(({ mm }) => mm) } : null,
      excluded: pdfs.flatMap((pdf) => ('excluded' in pdf ? [{ reason: pdf.excluded }] : [])),
      unreadable: pdfs.filter((pdf) => 'isUnreadable' in pdf).length,
    },
  };
}

interface Vote {
  mm: Size;
  /** That of the first such page. */
  size: Size;
  pages: number;
}

/** Programs differ in fractions of a millimetre about the same paper. The largest comes first, then the first seen. */
function mostVoted(sizes: readonly Size[]): Vote[] {
  const votes = new Map<string, Vote>();
  for (const size of sizes) {
    const mm = size.map((length) => Math.round(length / perMM)) as Size;
    const vote = votes.get(mm.join()) ?? { mm, size, pages: 0 };
    vote.pages++;
    votes.set(mm.join(), vote);
  }
  const most = Math.max(...[...votes.values()].map(({ pages }) => pages));
  return [...votes.values()].filter(({ pages }) => pages === most).sort((a, b) => areaOf(b) - areaOf(a));
}

const areaOf = ({ mm: [width, height] }: Vote) => width * height;
