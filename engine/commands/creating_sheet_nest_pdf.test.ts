/*
 * Runs the command on small PDFs made on the spot and opens the written sheet again in MuPDF, to
 * look chiefly at the colours found at places in millimetres from the upper left corner. Tests
 * that expect a sheet go through `makeSheet`, which also checks the answer and the soundness of
 * the file; the last test calls `run` itself, as it expects a failure. They share one temporary
 * folder, so sources have a name for each test and sheets a random one.
 */
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import sharp from 'sharp';
import { afterAll, expect, test } from 'vitest';
import type { SheetPdf } from '../../app/shared/engineCommands.ts';
import { perMM } from '../../app/shared/units.ts';
import * as mupdf from '../pdf/mupdf.ts';
import { colorsOf } from '../testing/colorsOf.ts';
import { makePdf } from '../testing/makePdf.ts';
import { SmallPdf } from '../testing/SmallPdf.ts';
import { run } from './creating_sheet_nest_pdf.ts';

const folder = mkdtempSync(join(tmpdir(), 'sheet-'));
afterAll(() => rmSync(folder, { recursive: true, force: true }));

/** Red above, green below on the left, blue below on the right. */
const THREE_COLORS = '1 0 0 rg 0 50 100 50 re f 0 1 0 rg 0 0 50 50 re f 0 0 1 rg 50 0 50 50 re f';

/**
 * The sheet measures 100 by 80 mm unless the test says otherwise. `output_path` is spread last, so
 * that the answer can be compared with it.
 */
async function makeSheet(sheet: Partial<SheetPdf>): Promise<mupdf.PDFDocument> {
  const output_path = join(folder, `${Math.random()}.pdf`);
  const payload = { items: [], sheet_w_mm: 100, sheet_h_mm: 80, ...sheet, output_path };
  const result = await run({ type: 'creating_sheet_nest_pdf', ...payload }, () => undefined);
  expect(result).toEqual({ output: output_path, count: payload.items.length });
  const pdf = mupdf.Document.openDocument(readFileSync(output_path), 'application/pdf') as mupdf.PDFDocument;
  // MuPDF mends a broken file silently when it opens one. Without this check a sheet with a wrong
  // object table could pass by its colours alone.
  expect(pdf.wasRepaired()).toBe(false);
  return pdf;
}

test('each item fills its box, turned where the box is', async () => {
  // Pages count from 0, so page 1 is the second one. Its size differs from the first, which has no
  // colours, so taking the wrong page would show.
  makePdf(join(folder, 'part.pdf'), { size: [50, 50] }, { size: [100, 100], content: THREE_COLORS });
  const part = { folder, file: 'part.pdf', page: 1 };
  const pdf = await makeSheet({
    items: [
      { ...part, x: 10, y: 20, w: 20, h: 20 },
      { ...part, x: 50, y: 20, w: 40, h: 20, rot: 90 },
    ],
  });
  const [, , right, bottom] = pdf.loadPage(0).getBounds();
  expect([right / perMM, bottom / perMM]).toEqual([expect.closeTo(100, 3), expect.closeTo(80, 3)]);

  const color = colorsOf(pdf);
  // The box reaches from 10, 20 to 30, 40, hence its upper half ends at 30: 25 is red, and at 35
  // green lies left of 20 and blue right of it.
  expect([color(15, 25), color(15, 35), color(25, 35)]).toEqual(['red', 'green', 'blue']);
  // A quarter turn clockwise brings the top of the page to the right. Red fills the half from 70
  // to 90, green comes to the upper left and blue to the lower left.
  expect([color(85, 30), color(55, 22), color(55, 38)]).toEqual(['red', 'green', 'blue']);
  // One millimetre beyond each edge of the first box the sheet is still blank.
  expect([color(9, 25), color(31, 25), color(15, 19), color(15, 41)]).toEqual(Array(4).fill('white'));
});

test('a page is placed as readers show it: cut, turned, scaled, with its hidden layers hidden', async () => {
  const source = new mupdf.PDFDocument();
  const layers = ['shown', 'hidden'].map((name) => source.addObject({ Type: 'OCG', Name: source.newString(name) }));
  const [shown, hidden] = layers as [mupdf.PDFObject, mupdf.PDFObject];
  // The content is split between the operands and their operator, within a marked part, so neither
  // stream makes sense alone. The hidden rectangle would paint everything before it black if it
  // were shown.
  const content = [
    `q 1 0 0 1 20 30 cm ${THREE_COLORS} Q /OC /Hidden BDC 0 0 900 900`,
    're f EMC q 1 0 0 1 20 30 cm /OC /Shown BDC 0 g 40 40 20 20 re f EMC Q',
  ];
  const page = source.addPage([0, 0, 300, 300], 90, { Properties: { Hidden: hidden, Shown: shown } }, '');
  // Takes the place of the empty content above with an array of two streams.
  page.put(
    'Contents',
    content.map((part) => source.addStream(part, {})),
  );
  // The box cuts out 100 by 100 units starting where the colours were moved to, and each unit
  // counts as two points.
  page.put('CropBox', [20, 30, 120, 130]);
  page.put('UserUnit', 2);
  source.insertPage(-1, page);
  source
    .getTrailer()
    .get('Root')
    .put('OCProperties', { OCGs: layers, D: { OFF: [hidden] } });
  writeFileSync(join(folder, 'special.pdf'), source.saveToBuffer('').asUint8Array());

  // 100 units of two points make 200 points, so the page lies on the sheet in its own size and the
  // places can be compared directly with those on the source.
  const size = 200 / perMM;
  const sheet = {
    sheet_w_mm: size,
    sheet_h_mm: size,
    items: [{ folder, file: 'special.pdf', x: 0, y: 0, w: size, h: size }],
  };
  const pdf = await makeSheet(sheet);

  const color = colorsOf(pdf);
  // The page is turned by 90 degrees, so red is on the right, green at the upper left and blue at
  // the lower left. The shown layer adds the black square in the middle.
  const seen = [color(50, 30), color(10, 10), color(10, 60), color(35, 35)];
  expect(seen).toEqual(['red', 'green', 'blue', 'black']);
  // MuPDF's own view of the source has to give the same colours, which ties the expectation to a
  // reader and not only to this test.
  const original = colorsOf(mupdf.Document.openDocument(readFileSync(join(folder, 'special.pdf'))));
  expect([original(50, 30), original(10, 10), original(10, 60), original(35, 35)]).toEqual(seen);
});

test('stamps, comments and fields lie on the page as they print', async () => {
  const source = new mupdf.PDFDocument();
  const paint = (color: string, more = {}) =>
    source.addStream(`${color} rg 0 0 10 10 re f`, { Subtype: 'Form', BBox: [0, 0, 10, 10], ...more });
  const [red, green, blue] = ['1 0 0', '0 1 0', '0 0 1'].map((color) => paint(color)) as [
    mupdf.PDFObject,
    mupdf.PDFObject,
    mupdf.PDFObject,
  ];
  // `F` holds the PDF flags of an annotation: 4 lets it print and 2 hides it, so 4 + 2 stays off
  // the paper.
  const annotation = (Subtype: string, Rect: number[], F: number, N: object, more = {}) =>
    source.addObject({ Type: 'Annot', Subtype, Rect, F, AP: { N }, ...more });
  // The content ends in a matrix and a clip of its own.
  const page = source.addPage([0, 0, 100, 100], 0, {}, 'q 0 0 1 1 re W n 5 0 0 5 40 40 cm');
  // The list begins with a null, which has to be passed over. The open clip of the content, one
  // point wide, would swallow every annotation if it still held when they are drawn.
  page.put('Annots', [
    null,
    annotation('Stamp', [10, 60, 40, 90], 4, red),
    annotation('Widget', [60, 60, 90, 90], 4, { Off: red, On: green }, { AS: 'On' }),
    annotation('FreeText', [10, 10, 40, 40], 4, paint('0 0 1', { Matrix: [0, 9, -9, 0, 7, 7] })),
    annotation('Stamp', [60, 10, 70, 40], 0, blue),
    annotation('Stamp', [70, 10, 80, 40], 4 + 2, blue),
    annotation('Popup', [80, 10, 90, 40], 4, blue),
    // Readers draw the square, and a sign of their own for the note.
    source.addObject({ Type: 'Annot', Subtype: 'Square', Rect: [40, 40, 60, 60], F: 4, IC: [0, 1, 0], C: [0, 1, 0] }),
    source.addObject({ Type: 'Annot', Subtype: 'Text', Rect: [42, 2, 58, 18], F: 4, C: [1, 0, 0] }),
  ]);
  source.insertPage(-1, page);
  writeFileSync(join(folder, 'stamped.pdf'), source.saveToBuffer('').asUint8Array());

  const items = [{ folder, file: 'stamped.pdf', x: 0, y: 0, w: 100, h: 100 }];
  const color = colorsOf(await makeSheet({ items, sheet_h_mm: 100 }));
  // The sheet is 100 mm and the page 100 points, so places match one to one. Counted from the top,
  // 25 and 75 are the heights 75 and 25 on the page, which is why red comes before blue.
  const across = (...places: number[]) => places.map((x) => [color(x, 25), color(x, 75)]);
  // Blue reaches from 11 to 39 although its form has a matrix that turns and enlarges it: the
  // transformed box is fitted into the rectangle, whatever its size was.
  expect(across(5, 11, 39, 45)).toEqual([
    ['white', 'white'],
    ['red', 'blue'],
    ['red', 'blue'],
    ['white', 'white'],
  ]);
  // The field shows the appearance that its state `On` names. Below it lie the stamp without the
  // print flag at 61, the hidden one at 75 and the popup at 89, and none of them prints.
  expect(across(61, 75, 89)).toEqual(Array(3).fill(['green', 'white']));
  // The square has no appearance of its own and is drawn all the same, while the note at the
  // bottom leaves the paper white.
  expect([color(50, 50), color(50, 90)]).toEqual(['green', 'white']);
});

const HALF = '/ExtGState<</Half<</ca .5>>>>';
const SHADING =
  '<</ShadingType 2/ColorSpace/DeviceRGB/Coords[0 0 9 9]/Function<</FunctionType 2/Domain[0 1]/C1[1 0 0]/N 1>>>>';
/**
 * An `n` in ZapfDingbats is a filled square. At 60 points it covers the middle of the 50-point
 * page, where the ink is measured.
 */
const SQUARE = 'BT /Signs 60 Tf (n) Tj ET';
const RED = '1 0 0 rg 0 0 50 50 re f';
/**
 * Cyan, magenta, yellow and black in percent.
 */
const BLACK = [0, 0, 0, 100];

// Black that went through RGB would come back as a mix of inks, so the first three cases demand
// black alone. The last two show when the page's own group has to be respected, because blending
// in other colours would change the result.
test.each([
  ['where all covers', `0 g ${SQUARE}`, '', BLACK],
  ['beside what is half there', `0 0 0 1 k ${SQUARE} /Half gs 1 0 0 rg 0 0 9 9 re f`, HALF, BLACK],
  [
    'beside a pattern that is half there, and without a colour',
    `${SQUARE} /Pattern cs /P scn 0 0 9 9 re f`,
    `/Pattern<</P<</PatternType 2/Shading ${SHADING}/ExtGState<</ca .5>>>>>>`,
    BLACK,
  ],
  // Other pages are blended in the colours that they ask for.
  ['not in other colours', `${RED} /Half gs 0 0 1 rg /Text Do`, HALF, [60, 100, 15, 4]],
  ['not where it lightens', `${RED} /Light gs 0 g ${SQUARE}`, '/ExtGState<</Light<</BM/Screen>>>>', [0, 100, 100, 0]],
])('black text is one ink on a page that calls itself a group of RGB: %s', async (_, content, more, inks) => {
  const source = new SmallPdf();
  const font = '/Font<</Signs<</Type/Font/Subtype/Type1/BaseFont/ZapfDingbats>>>>';
  const text = source.stream(`/Subtype/Form/BBox[0 0 50 50]/Resources<<${font}>>`, SQUARE);
  const resources = `${font}/XObject<</Text ${text}>>${more}`;
  source.page({ size: [50, 50], content, resources, more: '/Group<</S/Transparency/CS/DeviceRGB>>' });
  writeFileSync(join(folder, 'office.pdf'), source.bytes());
  const pdf = await makeSheet({ items: [{ folder, file: 'office.pdf', x: 0, y: 0, w: 100, h: 80 }] });
  const picture = pdf.loadPage(0).toPixmap(mupdf.Matrix.identity, mupdf.ColorSpace.DeviceCMYK);
  // Finds the pixel in the middle: half the rows times the bytes of a row, then half the columns
  // times four, one byte for each ink.
  const middle = (picture.getHeight() >> 1) * picture.getStride() + (picture.getWidth() >> 1) * 4;
  // A full ink is 255, and 255 / 2.55 gives 100 percent.
  expect([...picture.getPixels().slice(middle, middle + 4)].map((ink) => Math.round(ink / 2.55))).toEqual(inks);
});

test('a picture may have the empty name, and a page may name an object that its file never had', async () => {
  // The content is plain ASCII, so its number of characters is also the length in bytes that the
  // stream has to state.
  const form = (number: number, content: string) =>
    `${number} 0 obj <</Subtype/Form/BBox[0 0 100 100]/Length ${content.length}>> stream\n${content}\nendstream endobj\n`;
  // Without a table of its objects, as many programs leave it.
  const file = `%PDF-1.4
1 0 obj <</Type/Catalog/Pages 2 0 R>> endobj
2 0 obj <</Type/Pages/Count 1/Kids[3 0 R]>> endobj
3 0 obj <</Type/Page/Parent 2 0 R/MediaBox[0 0 100 100]/Contents 4 0 R/Resources<</Font 9 0 R/XObject<</A 5 0 R/ 6 0 R>>>>>> endobj
${form(4, '/A Do / Do')}${form(5, '1 0 0 rg 0 0 50 100 re f')}${form(6, '0 1 0 rg 50 0 50 100 re f')}trailer <</Root 1 0 R>>
%%EOF
`;
  writeFileSync(join(folder, 'sparse.pdf'), file);
  const color = colorsOf(await makeSheet({ items: [{ folder, file: 'sparse.pdf', x: 0, y: 0, w: 100, h: 80 }] }));
  // Green can only come from the form under the empty name. That both colours appear also shows
  // that the font entry pointing to object 9, which is not in the file, did no harm.
  expect([color(25, 40), color(75, 40)]).toEqual(['red', 'green']);
});

test('what programs noted in pictures and drawings for themselves stays behind, and so does a colour space that is none', async () => {
  const source = new SmallPdf();
  const note = '/home/kim';
  // The note is planted in several places: metadata of the form and of the marked content, private
  // data of the form, and the EXIF part of the photo.
  const metadata = source.rawStream('/Type/Metadata/Subtype/XML', Buffer.from(note));
  const notes = `/Metadata ${metadata}/PieceInfo<</Program<</Private(${note})>>>>`;
  const form = source.stream(`/Subtype/Form/BBox[0 0 9 9]${notes}`, '0 0 9 9 re f');
  const picture = sharp({ create: { width: 8, height: 8, channels: 3, background: 'red' } });
  const photo = await picture
    .withExif({ IFD0: { ImageDescription: note } })
    .jpeg()
    .toBuffer();
  // Proves that the photo really carries the note; otherwise the search at the end could succeed
  // without having tested this.
  expect(photo.includes(note)).toBe(true);
  const entries = '/Subtype/Image/Width 8/Height 8/BitsPerComponent 8/ColorSpace/DeviceRGB/Filter/DCTDecode';
  source.page({
    content: '/Note /Placed BDC q 420 0 0 596 0 0 cm /Photo Do Q /Half gs /Form Do EMC',
    resources: `${HALF}/XObject<</Form ${form}/Photo ${source.stream(entries, photo)}>>/Properties<</Placed<</Metadata ${metadata}>>>>`,
    more: '/Group<</S/Transparency/CS/Nowhere>>',
  });
  writeFileSync(join(folder, 'noted.pdf'), source.bytes());
  const pdf = await makeSheet({ items: [{ folder, file: 'noted.pdf', x: 0, y: 0, w: 100, h: 80 }] });
  const part = pdf.findPage(0).get('Resources', 'XObject', 'Part0');
  // The colour space `Nowhere` is no colour space, so the group is kept without it.
  expect(part.get('Group').asJS()).toEqual({ S: 'Transparency', I: true });
  // The form itself has to survive, since only its notes are to be left out.
  expect(part.get('Resources', 'XObject', 'Form').isStream()).toBe(true);
  expect(colorsOf(pdf)(50, 40)).toBe('red');
  // Compressed streams would hide the text from the search.
  const file = pdf.saveToBuffer('decompress').asString();
  // PDF strings may also be written as hex digits, so both spellings are looked for.
  expect([note, Buffer.from(note).toString('hex')].filter((text) => file.includes(text))).toEqual([]);
});

test('round marks stand at the chosen edges on a disc of white ink', async () => {
  makePdf(join(folder, 'full.pdf'), { size: [100, 80], content: '1 0 0 rg 0 0 100 80 re f' });
  const pdf = await makeSheet({
    items: [{ folder, file: 'full.pdf', x: 0, y: 0, w: 100, h: 80 }],
    register_mark: { enabled: true, diameter: 6, margin: 4, positions: { tl: true, rc: true, bc: false } },
    white_under: { enabled: true, size: 10, spotName: '흰색', overprint: false },
  });
  const color = colorsOf(pdf);
  // With a margin of 4 and a radius of 3 the centre is 7 mm from the edge. At 50, 73 a mark would
  // stand if `bc` were true, so the page shows through there.
  expect([color(7, 7), color(93, 40), color(50, 73)]).toEqual(['black', 'black', 'red']);
  // The disc has a radius of 5: 4 mm from the centre is past the black but still white, and 5.5 mm
  // is past both.
  expect([color(11, 7), color(7, 3), color(12.5, 7)]).toEqual(['white', 'white', 'red']);
  // The name of the ink has to come through in letters beyond Latin as well.
  const [kind, ink] = pdf.loadPage(0).getObject().get('Resources', 'ColorSpace', 'White').asJS();
  expect([kind, ink]).toEqual(['Separation', '흰색']);
});

test('corner lines begin at their margin and point inwards', async () => {
  const color = colorsOf(
    await makeSheet({ register_mark: { enabled: true, type: 'L', lLength: 20, lLineWidth: 2, lMargin: 10 } }),
  );
  // From the corner at 10, 10 both lines run 20 mm, up to 30. The opposite corner of the 100 by 80
  // sheet is 90, 70, and its lines run back to 70 and 50.
  expect([color(10, 10), color(29, 10), color(10, 29), color(71, 70), color(90, 51)]).toEqual(Array(5).fill('black'));
  // Just past the ends at 30, and 1.5 mm beside a line that is 2 mm wide, the paper stays white.
  expect([color(31, 10), color(10, 31), color(8.5, 20), color(50, 10)]).toEqual(Array(4).fill('white'));
});

test('a sheet with a missing part is not written', async () => {
  const output_path = join(folder, 'incomplete.pdf');
  const items = [{ folder, file: 'gone.pdf', x: 0, y: 0, w: 10, h: 10 }];
  const sheet = { type: 'creating_sheet_nest_pdf' as const, items, output_path, sheet_w_mm: 100, sheet_h_mm: 80 };
  // `run` is async, so the error arrives as a rejected promise, and its text names the file.
  await expect(run(sheet, () => undefined)).rejects.toThrow('gone.pdf');
  expect(existsSync(output_path)).toBe(false);
});
