/*
 * Compares a mended PDF with its former state and throws a `FixFailure` at the first page that
 * differs. Pages without mended fonts are compared as pictures, with no tolerance; for the others
 * a device collects the origins of the glyphs while the page runs, and the two lists are held
 * against each other. `samplePages` picks the pages of both groups.
 */
import * as mupdf from '../pdf/mupdf.ts';
import { withPdf } from '../pdf/openPdf.ts';
import { comparePages, samplePages } from '../rewrite/comparePages.ts';
import { FixFailure } from '../rewrite/FixFailure.ts';
import type { Revised, Revisions } from '../rewrite/Revisions.ts';

/**
 * Pages that have none of the mended fonts look exactly as before, and on the others each letter stands where it stood.
 * `mended` counts pages from 1.
 */
export function proveCopy(files: Revised, mended: ReadonlySet<number>, revisions: Revisions): void {
  const count = withPdf(files.former, (pdf) => pdf.countPages());
  const others = samplePages(count).filter((page) => !mended.has(page));
  const texts = [...mended].sort((a, b) => a - b);
  // `samplePages` counts from 1, and its answers serve here as positions in the sorted list: with
  // pages 4, 9 and 12, the answer 2 means page 9.
  const pages = samplePages(texts.length).map((at) => texts[at - 1]!);
  const total = others.length + pages.length;
  comparePages(files, others, ({ page, most }) => {
    revisions.progress('verify', others.indexOf(page), total);
    if (most > 0) throw new FixFailure('verify_failed', '보정 전후 그림이 다름');
  });
  withPdf(files.former, (before) =>
    withPdf(files.revised, (after) => {
      for (const [at, page] of pages.entries()) {
        revisions.progress('verify', others.length + at, total);
        const [places, newPlaces] = [before, after].map((pdf) => placesOfLetters(pdf, page)) as [number[], number[]];
        // The lengths come first, as a lost or added letter would otherwise go unnoticed or
        // compare with undefined. The order of drawing counts too.
        const isSame = places.length === newPlaces.length && places.every((place, at) => isNear(place, newPlaces[at]!));
        if (!isSame) throw new FixFailure('verify_failed', '보정 전후 글자 위치가 다름');
      }
    }),
  );
}

/** In points. */
const isNear = (one: number, other: number) => Math.abs(one - other) < 0.02;

function placesOfLetters(pdf: mupdf.PDFDocument, number: number): number[] {
  const places: number[] = [];
  const note = (text: mupdf.Text, matrix: mupdf.Matrix) =>
    text.walk({
      showGlyph(_, place, glyph) {
        if (glyph < 0) return; // One more character of the letter before.
        // The last two numbers of a matrix are its shift, here the origin of the glyph on the
        // page.
        const [, , , , x, y] = mupdf.Matrix.concat(place, matrix);
        places.push(x, y);
      },
    });
  // Text that is clipped to or ignored counts as well, so invisible letters must also keep their
  // places.
  const device = new mupdf.Device({
    fillText: note,
    clipText: note,
    ignoreText: note,
    strokeText: (text, _, matrix) => note(text, matrix),
    clipStrokeText: (text, _, matrix) => note(text, matrix),
  });
  const page = pdf.loadPage(number - 1);
  page.run(device, mupdf.Matrix.identity);
  device.close();
  device.destroy();
  page.destroy();
  return places;
}
