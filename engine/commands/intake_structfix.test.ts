/*
 * Tries the repairs of `intake_structfix` on PDFs of one page, written object by object.
 * `writePage` creates `input`, `mend` runs the chosen repairs, and `content`, `catalog` and
 * `difference` show what has become of the operators, the document's root and its look. Object
 * numbers tie the pieces together: the strings refer to further objects by their position in the
 * call, so adding or moving one means renumbering the references. The paths are shared and renewed
 * before each test.
 */
import { existsSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import * as mupdf from 'mupdf';
import { beforeEach, expect, onTestFinished, test } from 'vitest';
import type { StructureFix } from '../../app/shared/intake/fixCommands.ts';
import { outlinedGlyphInk } from '../mend/type3/outlinedGlyph.ts';
import { withPdf } from '../pdf/openPdf.ts';
import { comparePages, type PageDifference } from '../rewrite/comparePages.ts';
import { colorsOf } from '../testing/colorsOf.ts';
import { type PdfObjectText, writePdf } from '../testing/writePdf.ts';
import { run } from './intake_structfix.ts';

let folder: string;
let input: string;
let output: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'structure-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  input = join(folder, 'input.pdf');
  output = join(folder, 'output.pdf');
});

/**
 * Apart from `content`, these are raw dictionary entries: `resources` goes into the page's
 * resources, `page` into the page itself and `root` into the catalog.
 */
interface Page {
  content: string;
  resources?: string;
  page?: string;
  root?: string;
}

/** Further objects have numbers from 5. */
function writePage({ content, resources = '', page = '', root = '' }: Page, ...objects: PdfObjectText[]): void {
  // Numbers follow the order of the arguments: 1 is the catalog, 2 the page tree, 3 the page and 4
  // its content. A pair stands for a stream, with its entries first and its data second.
  writePdf(
    input,
    `<</Type/Catalog/Pages 2 0 R${root}>>`,
    '<</Type/Pages/Count 1/Kids[3 0 R]>>',
    `<</Type/Page/Parent 2 0 R/MediaBox[0 0 200 100]/Contents 4 0 R/Resources<<${resources}>>${page}>>`,
    ['', content],
    ...objects,
  );
}

const mend = (...fixes: StructureFix[]) =>
  run({ type: 'intake_structfix', input, output, fixes, deadline_s: 60 }, () => undefined);

/** What the mended page draws. */
const content = () =>
  withPdf(output, (pdf) => {
    const contents = pdf.findPage(0).get('Contents');
    // A mended page may have one stream or several. They are joined with a space, so that
    // operators at a seam do not run together.
    const streams = contents.isArray()
      ? Array.from({ length: contents.length }, (_, at) => contents.get(at))
      : [contents];
    return streams
      .map((stream) => stream.readStream().asString())
      .join(' ')
      .replace(/\s+/g, ' ')
      .trim();
  });

/**
 * The root is a reference, and without `resolve` just its number would be printed.
 */
const catalog = () => withPdf(output, (pdf) => pdf.getTrailer().get('Root').resolve().toString(true, true));

function difference(): PageDifference {
  const pages: PageDifference[] = [];
  comparePages({ former: input, revised: output }, [1], (page) => pages.push(page), { finer: 3 });
  return pages[0]!;
}

test('the data of Illustrator is gone, and so are restrictions, which no mended PDF keeps', async () => {
  writePage(
    {
      content: '0 0 50 50 re f',
      page: '/PieceInfo<</Illustrator<</Private<</AIPrivateData1 5 0 R>>>>/Other<</A 1>>>>',
    },
    ['', 'x'.repeat(500)],
  );
  // Encrypts the input with an owner password alone, so it still opens without one but permits
  // nothing. The answer lists `permissions_removed` although no such repair was asked for.
  const pdf = new mupdf.PDFDocument(input);
  writeFileSync(input, pdf.saveToBuffer('encrypt=aes-256,owner-password=x,permissions=0').asUint8Array());
  expect(await mend('illustrator_strip')).toMatchObject({
    status: 'created',
    actions: [{ kind: 'permissions_removed' }, { kind: 'ai_private_removed', pages: [1] }],
    verify: { pages: 1, render_pages: 1 },
  });
  withPdf(output, (mended) => {
    expect(mended.getTrailer().get('Encrypt').isNull()).toBe(true);
    // Data that another program keeps in the same dictionary is not touched.
    expect(mended.findPage(0).get('PieceInfo').toString(true)).toBe('<</Other<</A 1>>>>');
  });
  expect(difference().most).toBe(0);
});

test('every way to a deleted page ends, and the page is gone with the last of them', async () => {
  // Object 5 is a page that the page tree no longer lists, and object 3 is the living one. The
  // second link leads to page 3 and merely names 5 as its owner in `/P`. In the two lists of named
  // places, one entry leads to each page, so removing too much would show as well.
  writePage(
    {
      content: '',
      page: '/Annots[<</Subtype/Link/Rect[0 0 9 9]/A<</S/GoTo/D[5 0 R/Fit]>>>><</Subtype/Link/Rect[0 0 9 9]/P 5 0 R/Dest[3 0 R/Fit]>>]',
      root: '/OpenAction<</S/GoTo/D[5 0 R/FitH 9]>>/Dests<</a[5 0 R/Fit]/b[3 0 R/Fit]>>/Names<</Dests<</Names[(c)[5 0 R/Fit](d)[3 0 R/Fit]]>>>>/Outlines<</First 6 0 R>>',
    },
    '<</Type/Page/Parent 2 0 R/MediaBox[0 0 9 9]>>',
    '<</Title(x)/Dest[5 0 R/Fit]>>',
  );
  // Six kinds of reference, one of each, and then the page itself. The comparison is exact, so the
  // order of the actions counts too.
  const places = ['open_action', 'name_dest', 'dests', 'outline', 'annot_dest', 'annot_p', 'orphans_dropped'];
  const { actions, verify } = (await mend('orphan_page_refs'))!;
  expect(actions.map(({ kind, count }) => [kind, count])).toEqual(places.map((place) => [place, 1]));
  expect(actions[0]).toMatchObject({ view: 'FitH' });
  expect(verify).toMatchObject({ pages: 1, page_objects: 1, orphans_before: 1, orphans_left: 0 });
  // `b` directly follows the opening of the dictionary, so `a` before it is gone.
  expect(catalog()).toMatch(/\/Dests<<\/b\[/);
});

/**
 * Tests that use these two constants must write their layers as objects 5 and 6. Layer 5 is
 * switched off, 6 is shown; `Rule` is not a layer but a condition on layer 5.
 */
const LAYERS = '/OCProperties<</OCGs[5 0 R 6 0 R]/D<</Order[5 0 R[6 0 R]]/OFF[5 0 R]>>>>';
const LAYER_NAMES = '/Properties<</Off 5 0 R/On 6 0 R/Rule<</Type/OCMD/OCGs[5 0 R]/P/AllOn>>>>';

test('crop marks become part of the page, in which other layers stay', async () => {
  writePage(
    { content: '/OC /On BDC 0 0 m 0 9 l S EMC /OC /Off BDC 9 9 9 9 re f EMC', resources: LAYER_NAMES, root: LAYERS },
    '<</Type/OCG/Name(Draft)>>',
    "<</Type/OCG/Name(Printer's Marks)>>",
  );
  expect(await mend('cropmarks_merge')).toMatchObject({
    actions: [{ kind: 'cropmarks_merged', count: 1, regions: 1, dos: 0, ocgs: 1 }],
  });
  // The marks around the crop line are gone and the line stays, whereas the hidden layer keeps
  // both its marks and its content.
  expect(content()).toBe('0 0 m 0 9 l S /OC /Off BDC 9 9 9 9 re f EMC');
  expect(catalog()).toMatch(/OCGs\[\d+ 0 R\]/);
});

test('what stands on a hidden layer goes, but not the state that it leaves for what follows', async () => {
  // `1 0 0 rg` stands within the hidden region but also colours the last square, so it has to
  // stay. The `0 g` between `q` and `Q` undoes itself and can go. The inner `/Span` has an `EMC`
  // of its own, so the region ends at the second one. The form carries the layer in its own `/OC`
  // and is drawn outside of any region, so its `Do` has to be found separately.
  writePage(
    {
      content: '/OC /Off BDC 1 0 0 rg q 0 g 0 0 9 9 re f Q /Span BMC 5 5 9 9 re f EMC EMC /Fm Do 20 0 50 50 re f',
      resources: `${LAYER_NAMES}/XObject<</Fm 7 0 R>>`,
      root: LAYERS,
    },
    '<</Type/OCG/Name(Draft)>>',
    '<</Type/OCG/Name(Shown)>>',
    ['/Type/XObject/Subtype/Form/BBox[0 0 99 99]/OC 5 0 R', '0 0 99 99 re f'],
  );
  expect(await mend('hidden_layer_remove')).toMatchObject({
    actions: [{ kind: 'hidden_layers_removed', count: 1, regions: 1, dos: 1, ocgs: 1, pages: [1] }],
    verify: { hidden_pages: 1 },
  });
  expect(content()).toBe('1 0 0 rg 20 0 50 50 re f');
  expect(difference().most).toBe(0);
});

// The first depends on a rule instead of a layer. In the second, a `q` before the region is closed
// within it, so cutting the region out would leave the `q` open. In the third, the hidden part
// sets a clip of 9 × 9 points that also limits the large square after it; without that clip, much
// more would be painted.
test.each([
  ['complex', '/OC /Rule BDC 0 0 9 9 re f EMC'],
  ['unbalanced', 'q /OC /Off BDC 0 0 9 9 re f Q EMC'],
  ['render_mismatch', '/OC /Off BDC 0 0 9 9 re W f EMC 0 0 99 99 re f'],
])('a hidden layer stays whose removal is %s, and all else is mended', async (code, text) => {
  writePage(
    { content: text, resources: LAYER_NAMES, root: LAYERS, page: '/PieceInfo<</Illustrator<<>>>>' },
    '<</Type/OCG/Name(Draft)>>',
    '<</Type/OCG/Name(Shown)>>',
  );
  // The repair that works is still written, and the one that fails is reported beside it in
  // `hidden_layer_failed`.
  const mended = await mend('illustrator_strip', 'hidden_layer_remove');
  expect(mended).toMatchObject({ status: 'created', hidden_layer_failed: { code } });
  expect(mended?.actions.map(({ kind }) => kind)).toEqual(['ai_private_removed']);
  expect(content()).toBe(text);
});

test('stamps and filled fields become part of the page; a note that is not printed stays', async () => {
  const annotation = (entries: string) => `<</Type/Annot/Rect[100 20 140 60]${entries}>>`;
  // The content ends with an open `q`, a scale of 0.5 and green as its colour. Drawings that are
  // added after it would come out at half size unless that state is closed first. `F 4` is the
  // flag for printing: the stamp and the first field have it, while the note and the second field
  // do not.
  writePage(
    {
      content: 'q 0.5 0 0 0.5 0 0 cm 0 1 0 rg 0 0 50 50 re f', // Leaves its state behind.
      page: '/Annots[5 0 R 6 0 R 7 0 R 8 0 R 9 0 R]',
      root: '/AcroForm<</Fields[7 0 R 9 0 R]>>',
    },
    annotation('/Subtype/Stamp/F 4/AP<</N 10 0 R>>/Popup 6 0 R'),
    annotation('/Subtype/Popup/Parent 5 0 R'),
    '<</Subtype/Widget/FT/Btn/T(a)/F 4/Rect[10 60 30 80]/AS/Yes/AP<</N<</Yes 10 0 R>>>>>>',
    annotation('/Subtype/Text/Contents(Later)'),
    annotation('/Subtype/Widget/FT/Btn/T(Print)/F 0/AP<</N 10 0 R>>'),
    ['/Type/XObject/Subtype/Form/BBox[0 0 10 10]', '1 g 0 0 10 10 re f'],
  );
  // Stamp and first field are drawn, both with the white square of object 10, hence two white
  // boxes. The field that does not print is dropped, and the popup goes with its stamp.
  expect(await mend('annots_flatten')).toMatchObject({
    actions: [{ count: 1, widgets: 1, dropped: 1, left: 0, popups: 1, white_boxes: 2, pages: [1] }],
    verify: { annots_pages: 1, annots_mean: 0, annots_area_mean: 0 },
  });
  withPdf(output, (pdf) => {
    expect(
      pdf
        .loadPage(0)
        .getAnnotations()
        .map((each) => each.getContents()),
    ).toEqual(['Later']);
  });
  // One field was drawn and the other dropped, so no field is left that needs a form.
  expect(catalog()).not.toContain('AcroForm');
  expect(difference().most).toBe(0);
});

test('what was typed into a form stays, also where the program that filled it in left the drawing to the reader', async () => {
  // `bottom` serves as the field's name and as its position, so fields at different heights also
  // have different names. The rectangle of 80 × 14 points matches `box`, so looks are not scaled.
  const field = (type: string, bottom: number, look: string, more = '') =>
    `<</Subtype/Widget/T(${bottom})/FT/${type}/F 4/Rect[10 ${bottom} 90 ${bottom + 14}]/DA(/H 9 Tf 0 g)/AP<</N ${look}>>${more}>>`;
  const box = '/Type/XObject/Subtype/Form/BBox[0 0 80 14]';
  // Objects 5 to 9, 13 and 16 are the fields, 10 is a look without letters, 11, 14 and 17 are
  // looks with letters, and 12 and 15 are fonts. Two fields share the empty look and must be drawn
  // from their values. The choice has the value `2`, but a reader shows its label `A5`.
  writePage(
    {
      content: '',
      page: '/Annots[5 0 R 6 0 R 7 0 R 8 0 R 9 0 R 13 0 R 16 0 R]',
      root: '/AcroForm<</NeedAppearances true/DR<</Font<</H 12 0 R>>>>/Fields[5 0 R 6 0 R 7 0 R 8 0 R 9 0 R 13 0 R 16 0 R]>>',
    },
    field('Tx', 10, '10 0 R', '/V<feffae40cca0c218>'),
    field('Ch', 30, '10 0 R', '/Ff 131072/Opt[[(1)(A4)][(2)(A5)]]/V(2)'),
    field('Tx', 50, '11 0 R', '/V(Own look)'),
    field('Btn', 70, '<</On<<>>>>', '/AS/Off/MK<</BC[0]/CA(l)>>'),
    '<</Subtype/Widget/T(s)/FT/Sig/F 4/Rect[110 10 190 40]>>',
    [box, '/Tx BMC EMC'],
    [`${box}/Resources<</Font<</H 12 0 R>>>>`, '1 0 0 rg 0 0 80 4 re f BT /H 9 Tf 2 5 Td (Own look) Tj ET'],
    '<</Type/Font/Subtype/Type1/BaseFont/Courier>>',
    field('Tx', 84, '14 0 R', '/V(A)'),
    [`${box}/Resources<</Font<</G 15 0 R>>>>`, '1 0 0 rg 0 0 80 14 re f BT /G 9 Tf 2 5 Td (x) Tj ET'],
    '<</Type/Font/Subtype/Type1/BaseFont/Courier/Encoding<</Differences[120/unknown]>>>>',
    field('Tx', 64, '17 0 R', '/V(1234.5)'),
    [`${box}/Resources<</Font<</H 12 0 R>>>>`, 'BT /H 9 Tf 2 5 Td (1,234.50) Tj ET'],
  );
  expect(await mend('annots_flatten')).toMatchObject({ actions: [{ widgets: 6, dropped: 1 }] });
  withPdf(output, (pdf) => {
    const texts = pdf.loadPage(0).toStructuredText('').asText().match(/\S.*/g);
    // Looks that have letters win over the value: `1,234.50` stays as formatted rather than
    // becoming `1234.5`, and the letter with an unknown name stays instead of the value `A`.
    // Sorted, because the order on the page does not matter here.
    expect(texts?.sort()).toEqual(['1,234.50', 'A5', 'Own look', '김철수', '\uFFFD']);
    // Red occurs just in the two looks that draw a red area, so finding it in both places shows
    // that they were kept and not made anew.
    expect([17, 3].map((y) => colorsOf(pdf)(7, y))).toEqual(['red', 'red']);
  });
});

/**
 * Has to be object 5, followed by `GLYPHS` as 6 and 7. The code for `a` draws `box` and that for
 * `b` draws `line`; the box of the font is empty and says nothing about their size.
 */
const TYPE3 =
  '<</Type/Font/Subtype/Type3/FontBBox[0 0 0 0]/FontMatrix[0.01 0 0 0.01 0 0]/CharProcs<</box 6 0 R/line 7 0 R>>' +
  '/Encoding<</Differences[97/box/line]>>/FirstChar 97/LastChar 98/Widths[60 60]/Resources<<>>>>';
/**
 * After `d1` a letter's own colours do not count, so the `1 0 0 rg` in the first must not turn it
 * red. Its 50 units become 50 × 0.01 × 30 = 15 points in text of 30 points.
 */
const GLYPHS: PdfObjectText[] = [
  ['', '60 0 0 0 50 50 d1 1 0 0 rg 0 0 50 50 re f'],
  ['', '60 0 0 0 50 50 d1 10 w 5 0 m 45 50 l S'],
];
/**
 * `H` states the width of `x`, so the place of what follows it can be worked out. `U` states no
 * widths.
 */
const FONTS =
  '/Font<</T 5 0 R/H<</Type/Font/Subtype/Type1/BaseFont/Courier/FirstChar 120/LastChar 120/Widths[600]>>/U<</Type/Font/Subtype/Type1/BaseFont/Courier>>>>';

test('letters of a Type 3 font become drawings at their places, in their colours, among other text', async () => {
  // The drawings need exact places, and every kind of spacing counts. From x = 10, `ab` takes 2 ×
  // (18 + 2) = 40 points and `xx` 2 × (12 + 2) = 28. At half width the next `a` takes 10 and the
  // -300 adds 4.5, which puts the second `b` at 92.5.
  writePage(
    {
      content:
        '0 0 1 RG BT 0 0 1 rg /T 30 Tf 2 Tc 10 70 Td (ab) Tj /H 20 Tf (xx) Tj /T 30 Tf 50 Tz [(a) -300 (b)] TJ 100 Tz ' +
        "30 TL (a) ' /H 20 Tf (x) Tj 40 -20 Td (x) Tj /T 9 Tf 3 Tr (aa) Tj ET",
      resources: FONTS,
    },
    TYPE3,
    ...GLYPHS,
  );
  // Five letters are drawn: two, two and one. The last two are invisible in mode 3 and counted as
  // `hidden`; the five need just two shapes.
  expect(await mend('type3_outline')).toMatchObject({
    status: 'created',
    actions: [{ kind: 'type3_outlined', count: 1, glyphs: 5, shapes: 2, forms: 0, hidden: 2, pages: [1] }],
    verify: { type3_pages: 1 },
  });
  expect(difference().over).toBeLessThan(0.1); // A letter covers one per cent of the page.
  expect(content()).toMatch(/q 0 0 1 RG [\d. ]+ cm \/Glyph2 Do Q/); // Its lines have the colour of text, not of lines.
  withPdf(output, (pdf) => {
    const resources = pdf.findPage(0).get('Resources');
    expect(resources.get('Font', 'T').isNull()).toBe(true);
    expect(outlinedGlyphInk(resources.get('XObject', 'Glyph1'))).toBe('Text');
  });
});

test('letters of a Type 3 font become drawings in forms, too, that draw with the resources of their page', async () => {
  const form = '/Type/XObject/Subtype/Form/BBox[0 0 200 100]';
  // Neither form has resources of its own, so both use those of the page. `F` has letters of the
  // Type 3 font, `G` has no text.
  writePage(
    { content: '/F Do /G Do', resources: `${FONTS}/XObject<</F 8 0 R/G 9 0 R>>` },
    TYPE3,
    ...GLYPHS,
    [form, 'BT /T 30 Tf 10 50 Td (a) Tj /H 20 Tf (xx) Tj ET'],
    [form, '0 0 9 9 re f'],
  );
  expect(await mend('type3_outline')).toMatchObject({ status: 'created', actions: [{ glyphs: 1, forms: 1 }] });
  withPdf(output, (pdf) => {
    // The form now has its own resources. `T` is missing there, while `H` remains because `xx` is
    // still text.
    const fonts = pdf.findPage(0).get('Resources', 'XObject', 'F', 'Resources', 'Font');
    expect([fonts.get('T').isNull(), fonts.get('H').isNull()]).toEqual([true, false]);
  });
});

test('a letter that is a picture stays whole, whatever its font says of its size', async () => {
  // The font claims a box one unit wide, but the letter is a picture of 50 units, which at size 1
  // means 50 points. A drawing cut to the font's box would lose nearly all of it. The matrix also
  // turns it upside down, so it reaches from y = 70 down to 20.
  writePage(
    { content: 'BT /T 1 Tf 10 70 Td (a) Tj ET', resources: '/Font<</T 5 0 R>>' },
    '<</Type/Font/Subtype/Type3/FontBBox[0 0 1 -1]/FontMatrix[1 0 0 -1 0 0]/CharProcs<</a 6 0 R>>' +
      '/Encoding<</Differences[97/a]>>/FirstChar 97/LastChar 97/Widths[50]/Resources<</XObject<</I 7 0 R>>>>>>',
    ['', '50 0 0 0 50 50 d1 50 0 0 50 0 0 cm /I Do'],
    ['/Type/XObject/Subtype/Image/ImageMask true/Width 1/Height 1/BitsPerComponent 1', '\0'],
  );
  expect(await mend('type3_outline')).toMatchObject({ status: 'created', actions: [{ glyphs: 1 }] });
});

// Mode 7 adds letters to the clip instead of painting them, which a drawing in their place would
// not do. In the second row the letter follows an `x` whose font states no widths, so its starting
// point is unknown.
test.each([
  ['clip_mode', '/T 30 Tf 7 Tr (a) Tj'],
  ['unknown_position', '/U 20 Tf (x) Tj /T 30 Tf (a) Tj'],
])('a Type 3 font stays where its letters cannot be drawn: %s', async (why, text) => {
  writePage({ content: `BT ${text} ET`, resources: FONTS }, TYPE3, ...GLYPHS);
  // With no other repair to write, the status is `none` and no copy is made, unlike the hidden
  // layer above that failed beside a repair that worked.
  expect(await mend('type3_outline')).toMatchObject({
    status: 'none',
    type3_failed: { code: 'unsupported', why, page: 1 },
  });
  expect(existsSync(output)).toBe(false);
  expect(readdirSync(folder)).toEqual(['input.pdf']);
});
