/*
 * Runs `fixPdf` with small fixes on PDFs in a temporary folder and checks the outcome it returns,
 * the output file and what is left in the folder. `beforeEach` writes a fresh input for each test,
 * `run` supplies the frame of a command, and `draw` makes a revision of the second page whose
 * proof is as strict as the test wants.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import * as mupdf from 'mupdf';
import { beforeEach, expect, onTestFinished, test } from 'vitest';
import { replaceContent } from '../pdf/changeStreams.ts';
import { withPdf } from '../pdf/openPdf.ts';
import { writePdf } from '../testing/writePdf.ts';
import { comparePages } from './comparePages.ts';
import { FixFailure } from './FixFailure.ts';
import { fixPdf } from './fixPdf.ts';
import type { Revisions } from './Revisions.ts';

let folder: string;
let input: string;
let output: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'fixes-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  output = join(folder, 'output.pdf');
  // Two pages that inherit their size and share a stream, a layer, a bookmark, a named place and a page label.
  input = writePdf(
    join(folder, 'input.pdf'),
    '<</Type/Catalog/Pages 2 0 R/OCProperties<</OCGs[6 0 R]/D<</OFF[6 0 R]>>>>/Outlines 7 0 R/Perms<</UR3 6 0 R>>' +
      '/Names<</Dests<</Names[(end)[4 0 R/Fit]]>>>>/PageLabels<</Nums[0<</S/r>>]>>>>',
    '<</Type/Pages/Count 2/Kids[3 0 R 4 0 R]/MediaBox[0 0 100 50]>>',
    '<</Type/Page/Parent 2 0 R/Contents 5 0 R>>',
    '<</Type/Page/Parent 2 0 R/Contents 5 0 R>>',
    ['', '10 10 30 30 re f'],
    '<</Type/OCG/Name(Draft)>>',
    '<</Type/Outlines/Count 1/First 8 0 R/Last 8 0 R>>',
    '<</Title(End)/Parent 7 0 R/Dest(end)>>',
  );
});

/**
 * Progress messages go nowhere. Failures come back as an outcome with status `failed`, as `fixPdf`
 * does not let them through.
 */
const run = (fix: (revisions: Revisions) => { status: 'created' | 'none' }, deadline_s = 60) =>
  fixPdf({ input, output, deadline_s, producer: 'Shop 1.0' }, () => undefined, fix);

/**
 * Replaces the content of the second page and compares both pages. With 255 any picture passes, as
 * no colour value can differ by more; with 0 a single changed pixel takes the revision back.
 */
const draw = (content: string) => (revisions: Revisions, mostAllowed: number) =>
  revisions.revise(
    (pdf) => {
      replaceContent(pdf, pdf.findPage(1), content);
      return true;
    },
    (files) =>
      comparePages(files, [1, 2], ({ most }) => {
        if (most > mostAllowed) throw new FixFailure('render_mismatch', '다름');
      }),
  );

test('what is not changed stays: the other page, layers, bookmarks, named places, labels and the identity', () => {
  const before = readFileSync(input);
  const outcome = run((revisions) => {
    // The rectangle grows from 30 to 60 wide, so the strip from 40 to 70 turns from white to
    // black: a difference of 255. The first page shares the old stream and must still show 0.
    draw('10 10 60 30 re f')(revisions, 255);
    return { status: 'created' };
  });
  expect(outcome).toMatchObject({ status: 'created', size_before: before.length });
  expect(outcome.size_after).toBe(readFileSync(output).length);
  expect(readFileSync(input)).toEqual(before);
  // The numbered temporary file became the output by renaming, so no third file may remain.
  expect(readdirSync(folder).sort()).toEqual(['input.pdf', 'output.pdf']);
  const differences: number[] = [];
  comparePages({ former: input, revised: output }, [1, 2], ({ most }) => differences.push(most));
  expect(differences).toEqual([0, 255]);
  withPdf(output, (pdf) => {
    const trailer = pdf.getTrailer();
    expect(pdf.getMetaData('info:Producer')).toBe('Shop 1.0');
    expect(pdf.getVersion()).toBe(17);
    expect(trailer.get('ID', 0).asByteString()).toEqual(Uint8Array.of(10));
    expect(pdf.loadPage(1).getLabel()).toBe('ii');
    // The bookmark names the place `end`, which leads to the second page, counted from 0 here. It
    // resolves only if bookmark, name and page were all carried over.
    expect(pdf.loadOutline()).toMatchObject([{ title: 'End', page: 1 }]);
    expect([pdf.getLayerName(0), pdf.isLayerVisible(0)]).toEqual(['Draft', false]);
    // Writing takes the usage rights out on purpose, since they rest on a signature over the
    // former bytes.
    expect(trailer.get('Root', 'Perms').isNull()).toBe(true);
  });
});

test('a document whose objects are packed together stays as small', () => {
  // Bookmark `at` is object `at + 4`, after the three objects before it, so `at + 5` names the
  // next one in the chain.
  const names = Array.from({ length: 500 }, (_, at) => `<</Title(Chapter ${at})/Parent 3 0 R/Next ${at + 5} 0 R>>`);
  writePdf(
    input,
    '<</Type/Catalog/Pages 2 0 R/Outlines 3 0 R>>',
    '<</Type/Pages/Count 0/Kids[]>>',
    '<</Type/Outlines/First 4 0 R>>',
    ...names,
  );
  const pdf = new mupdf.PDFDocument(input);
  pdf.insertPage(-1, pdf.addPage([0, 0, 100, 50], 0, {}, '0 0 9 9 re f'));
  // Packs the objects into compressed streams, which is what the writer has to recognise and do
  // again.
  writeFileSync(input, pdf.saveToBuffer('objstms=yes,compress').asUint8Array());
  const { size_before, size_after } = run((revisions) => {
    // Answering `true` without changing anything still has the whole document written anew.
    revisions.revise(
      () => true,
      () => undefined,
    );
    return { status: 'created' };
  });
  expect(size_after).toBeLessThan(1.5 * size_before);
  // From the first bookmark, Chapter 0, 499 steps lead to Chapter 499, so one lost link in between
  // would show.
  const last = Array<string>(499).fill('Next');
  withPdf(output, (mended) => {
    expect(
      mended
        .getTrailer()
        .get('Root', 'Outlines', 'First', ...last, 'Title')
        .asString(),
    ).toBe('Chapter 499');
  });
});

test('a revision whose proof fails is taken back, and the next one builds on the former', () => {
  // A failed `expect` in here is caught by `fixPdf` as well. Nothing is published then, and the
  // test fails below, where it opens the output.
  run((revisions) => {
    draw('10 10 30 30 re f 0 0 5 5 re f')(revisions, 255);
    // Emptying the page removes black areas, which a limit of 0 refuses. The error is caught
    // within the fix, so the work goes on from the first revision.
    expect(() => draw('')(revisions, 0)).toThrow('render_mismatch');
    expect(revisions.read((pdf) => pdf.findPage(1).get('Contents').readStream().asString())).toContain('0 0 5 5 re');
    return { status: 'created' };
  });
  withPdf(output, (pdf) => expect(pdf.findPage(1).get('Contents').readStream().asString()).toContain('0 0 5 5 re'));
});

test('nothing is left behind where there is nothing to mend, no time, or no PDF', () => {
  const nothing = run((revisions) => {
    revisions.revise(
      () => undefined,
      () => undefined,
    );
    return { status: 'none' };
  });
  // With no seconds to spend, the time is over by the first call of `progress`. A revision has
  // been written by then, and it must vanish too.
  const late = run((revisions) => {
    draw('')(revisions, 255);
    revisions.progress('fix');
    return { status: 'created' };
  }, 0);
  writeFileSync(input, 'no PDF');
  const unreadable = run((revisions) => {
    draw('')(revisions, 255);
    return { status: 'created' };
  });
  expect(nothing).toMatchObject({ status: 'none' });
  expect(late).toMatchObject({ status: 'failed', code: 'timeout' });
  expect(unreadable).toMatchObject({ status: 'failed', code: 'open_error', reason: 'PDF가 아님' });
  // Checked once for all three runs: none may leave an output or a temporary file.
  expect(readdirSync(folder)).toEqual(['input.pdf']);
});
