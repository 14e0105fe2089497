/*
 * Mends the fonts of a PDF that are missing or of the wrong type and reports what became of each.
 * The computer's fonts are listed first; then a single revision scans the pages, sorts the fonts
 * that want mending by whether they are embedded and used, and mends them, after which `proveCopy`
 * gets the former and the revised file. The mending callback leaves its report in a variable
 * outside it, and the counts and the status are drawn from that once `revise` has returned.
 */
import type { FixOutcome } from '../../app/shared/intake/fixCommands.ts';
import type { FontFix, FontFixes } from '../../app/shared/intake/fontfixCommand.ts';
import { PrintedAnnotations } from '../inspect/annotations.ts';
import { ContentReader } from '../inspect/ContentReader.ts';
import { Layers } from '../inspect/Layers.ts';
import type { PageFont } from '../inspect/PageFont.ts';
import { findPages } from '../inspect/pageTree.ts';
import { readUse } from '../inspect/readUse.ts';
import { copyOf } from '../pdf/dictionaries.ts';
import type * as mupdf from '../pdf/mupdf.ts';
import { identityOf } from '../pdf/objects.ts';
import type { Revisions } from '../rewrite/Revisions.ts';
import { FontChoice } from './chooseFonts.ts';
import { listComputerFonts } from './computerFonts.ts';
import { correctType } from './correctType.ts';
import { embedMissing } from './embedMissing.ts';
import { proveCopy } from './proveCopy.ts';

interface FontSources {
  fonts_dir: string;
  font_index_cache: string;
}

type Fixed = FontFixes & Pick<FixOutcome, 'status' | 'reason'>;

/** Of all the time there is. Fonts that are not listed by then are found by the next run. */
const TIME_FOR_LIST = 0.3;

export function fixFonts(revisions: Revisions, { fonts_dir, font_index_cache }: FontSources): Fixed {
  revisions.progress('open');
  const { fonts, isComplete } = listComputerFonts(font_index_cache, () => revisions.usedTime < TIME_FOR_LIST);
  const choice = new FontChoice(fonts_dir, fonts);
  let dicts: FontFix[] = [];
  // `dicts` is filled before the callback decides what to answer, so fonts that were skipped or
  // failed are reported even when it answers undefined because none was fixed.
  revisions.revise(
    (pdf) => {
      const mended = mendFonts(pdf, choice, revisions);
      dicts = mended.dicts;
      return dicts.some(({ status }) => status === 'fixed') ? mended.pages : undefined;
    },
    (files, pages) => proveCopy(files, pages, revisions),
  );
  return { ...summarize(dicts), font_index_complete: isComplete };
}

/** `pages`: those that print text in the fonts that wanted mending, counted from 1. */
function mendFonts(
  pdf: mupdf.PDFDocument,
  choice: FontChoice,
  revisions: Revisions,
): { dicts: FontFix[]; pages: Set<number> } {
  const found = findPages(pdf);
  const reader = new ContentReader(new Layers(pdf));
  const use = readUse(found, reader, new PrintedAnnotations(), {
    onPage: (page) => revisions.progress('scan_used', page, found.length),
  });
  // An embedded font wants mending only where its outlines are of another kind than declared; one
  // that is not embedded always does.
  const wanting = reader.fonts.filter((font) => !font.isEmbedded || font.hasOtherOutlines);
  // The scan has no entry for a font it did not meet, so such a font drops out here. Those that
  // are not embedded return below as `unused`; embedded ones are not reported at all.
  const used = wanting.flatMap((font) => {
    const pages = use.fonts.get(font);
    return pages ? [{ font, ...pages }] : [];
  });
  const unused = wanting.filter((font) => !use.fonts.has(font) && !font.isEmbedded);
  // Has to come before the mending: it copies composite fonts for the form as they stand at this
  // moment.
  const forForm = fontsForForm(
    pdf,
    used.map(({ font }) => font),
  );
  // Missing fonts are embedded before types are corrected, as the list is built in this order. The
  // set drops pages named twice: `direct` 1 and 3 with `inForms` 3 give 1 and 3.
  return {
    dicts: [
      ...embedMissing(
        pdf,
        used
          .filter(({ font }) => !font.isEmbedded)
          .map(({ font, isSeen }) => ({ font, isSeen, isForForm: forForm.has(font) })),
        choice,
        revisions,
      ),
      ...used.filter(({ font }) => font.isEmbedded).map(({ font, isSeen }) => correctType(pdf, font, isSeen)),
      ...unused.map(({ name, forms }): FontFix => ({ name, form: forms[0]!, status: 'skipped', unused: true })),
    ],
    pages: new Set(used.flatMap(({ direct, inForms }) => [...direct, ...inForms])),
  };
}

/**
 * Readers write in the form's own fonts what is typed into its fields, and some draw all fields anew: there, more letters
 * are needed than the document shows. Answers the fonts that get all of them. Composite ones have thousands: the form
 * keeps those as they are, and only the document's text gets others.
 */
function fontsForForm(pdf: mupdf.PDFDocument, mended: readonly PageFont[]): Set<PageFont> {
  const forForm = new Set<PageFont>();
  const named = pdf.getTrailer().get('Root', 'AcroForm', 'DR', 'Font');
  const kept: [name: string | number, font: mupdf.PDFObject][] = [];
  if (!named.isDictionary()) return forForm;
  named.forEach((object, name) => {
    const font = mended.find(({ number }) => number === identityOf(object));
    if (font?.isComposite) kept.push([name, copyOf(pdf, object)]);
    else if (font) forForm.add(font);
  });
  // Entries are replaced only after the walk, so that the dictionary does not change while
  // `forEach` goes through it. The form's name then leads to a new object, while the pages still
  // refer to the old one.
  for (const [name, font] of kept) named.put(name, pdf.addObject(font));
  return forForm;
}

function summarize(dicts: FontFix[]): Fixed {
  const counts = { pc: 0, liberation: 0, noto: 0, type_fix: 0, unfixed: 0 };
  for (const { status, rule } of dicts) {
    // A failed font counts as unfixed whatever its rule, and one without a rule, such as an unused
    // font, counts nowhere. Two fixed by `noto` and one failed give `noto` 2, `unfixed` 1 and the
    // status `partial`.
    if (status === 'failed') counts.unfixed++;
    else if (rule) counts[rule]++;
  }
  const substituted = counts.liberation + counts.noto > 0;
  const facts = { counts, substituted, dicts };
  // Holds also when every font failed: the status is `none` then, and `unfixed` still tells how
  // many there were.
  if (!dicts.some(({ status }) => status === 'fixed')) {
    return { status: 'none', reason: '보정할 수 있는 폰트 없음', ...facts };
  }
  return { status: counts.unfixed ? 'partial' : 'created', ...facts };
}
