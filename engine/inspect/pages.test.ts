/*
 * Builds small PDF files in memory, lets the whole inspection run over them and compares its
 * findings and facts with what is expected. The cases cover damaged and cut page contents, the
 * counting of pages, their sizes, mended stream lengths, references to deleted pages and an
 * inspection without time. Where `toEqual` compares the findings, one finding too many fails as
 * well; `toMatchObject` leaves further fields open but still fixes the length of a list. Object
 * and page numbers follow from the order in which a case adds its parts.
 */
import { constants, deflateSync } from 'node:zlib';
import { expect, test } from 'vitest';
import { inspectInMemory } from '../testing/inspectInMemory.ts';
import { A5, SmallPdf } from '../testing/SmallPdf.ts';

/**
 * One round of the text has 68 bytes, so five have 340. That is long enough for a cut at byte 200
 * to fall into the middle of the data.
 */
const DRAWING = Buffer.from('0.7 0.2 0 0 k 60 80 300 430 re f 0 0.3 0.9 0 k 120 180 180 230 re f\n'.repeat(5));
/**
 * Level 0 stores the bytes as they are: 2 bytes of zlib header, 5 of block header, 340 of content
 * and 4 of checksum make 351. The cases below rely on these places.
 */
const packed = deflateSync(DRAWING, { level: 0 });
const changed = Buffer.from(packed);
// Byte 40 is byte 33 of the drawing, the first `0` of `0 0.3 0.9 0 k`. The length stays the same
// and unpacking succeeds, so nothing but the checksum shows the change.
changed.write('9', 40);

// Eighty zeros lack a valid zlib header. A byte of 7 after a good header announces a block of the
// type that deflate reserves, so unpacking breaks at once. The third case keeps 200 of 351 bytes.
test.each([
  ['its packed data is no packed data', Buffer.alloc(80), 'undecodable'],
  ['unpacking breaks on the way', Buffer.concat([packed.subarray(0, 2), Buffer.alloc(300, 7)]), 'corrupt'],
  ['its data ends on the way', packed.subarray(0, 200), 'truncated'],
  ['its data has changed', changed, 'checksum'],
])('a page is damaged when %s, also in a form that it draws', async (_, data, damage) => {
  // A sound page comes first, so the damaged ones are 2 and 3 and the finding has to name just
  // these.
  const pdf = new SmallPdf().page();
  pdf.page({ content: pdf.rawStream('/Filter/FlateDecode', data) });
  // The same data in a form: page 3 itself has sound content, and its damage shows only when the
  // form it draws is unpacked.
  const form = pdf.rawStream('/Type/XObject/Subtype/Form/BBox[0 0 400 500]/Filter/FlateDecode', data);
  pdf.page({ content: '/Fm Do', resources: `/XObject<</Fm ${form}>>` });
  const { findings } = await inspectInMemory(pdf);
  const pages = [2, 3];
  expect(findings).toEqual([
    { code: 'page_load_failed', level: 'danger', pages, cause: 'content', content_pages: pages, damage: [damage] },
  ]);
});

// The last four bytes of zlib data are the checksum. Without them all 340 bytes of the drawing
// still unpack, hence a caution and not a page that failed to load.
test('a drawing whose checksum alone is cut off is whole', async () => {
  const pdf = new SmallPdf();
  pdf.page({ content: pdf.rawStream('/Filter/FlateDecode', packed.subarray(0, -4)) });
  expect((await inspectInMemory(pdf)).findings).toEqual([{ code: 'content_tail_cut', level: 'caution', pages: [1] }]);
});

test('a drawing is whole whose program never closed its data', async () => {
  // A sync flush writes out all data up to a full byte, but neither a last block nor a checksum.
  // The data is complete and yet formally without an end.
  const leftOpen = deflateSync(DRAWING, { finishFlush: constants.Z_SYNC_FLUSH });
  const pdf = new SmallPdf();
  // The line break stands where the next block would begin; it must not be taken for broken data.
  for (const end of ['', '\r\n']) {
    pdf.page({ content: pdf.rawStream('/Filter/FlateDecode', Buffer.concat([leftOpen, Buffer.from(end)])) });
  }
  expect((await inspectInMemory(pdf)).findings).toEqual([]);
});

test('pages are counted as they are there, whatever number the file claims', async () => {
  const pdf = new SmallPdf().page().page().page();
  // One number below and one above the three pages that are there; neither may change the count.
  for (const claimed of [2, 5]) expect((await inspectInMemory(pdf.bytes(claimed))).facts.pages).toBe(3);
  // No object 99 exists, so the second place leads nowhere. Without a claimed number that speaks
  // against it, the place still counts as a page, and that page fails to load.
  pdf.kids[1] = '99 0 R';
  expect(await inspectInMemory(pdf)).toMatchObject({
    facts: { pages: 3 },
    findings: [{ code: 'page_load_failed', pages: [2] }],
  });
  // The place of a deleted page, which is not counted.
  expect(await inspectInMemory(pdf.bytes(2))).toMatchObject({
    facts: { pages: 2 },
    findings: [{ code: 'orphan_pages' }],
  });
});

// Pages 1 to 5 come out as upright A5 and page 6 as A5 on its side. Page 2 is turned upright by
// its rotation, page 4 doubled by its unit, and page 5 measured by its TrimBox: 469.53 - 50 =
// 419.53 points, which is 148 mm. Page 3 is 4 points wider, about 1.4 mm.
test('sizes are those of the pages as they are shown and trimmed', async () => {
  const pdf = new SmallPdf()
    .page()
    .page({ size: [A5[1], A5[0]], more: '/Rotate 90' })
    .page({ size: [A5[0] + 4, A5[1] - 3] })
    .page({ size: [A5[0] / 2, A5[1] / 2], more: '/UserUnit 2' })
    .page({ size: [600, 800], more: '/TrimBox[50 50 469.53 645.28]/CropBox[20 20 580 780]' })
    .page({ size: [600, 800], more: `/CropBox[0 0 ${A5[1]} ${A5[0]}]` });
  const { facts, findings } = await inspectInMemory(pdf);
  // Page 3 is counted with A5 here, which makes five, though its measures differ slightly.
  const sizes = {
    kinds: 2,
    top: [
      [148, 210, 5],
      [210, 148, 1],
    ],
  };
  expect(findings).toEqual([{ code: 'mixed_page_sizes', level: 'caution', ...sizes }]);
  expect(facts.page_sizes).toEqual(sizes);
  // The groups are finer than the sizes: page 3 keeps its own 149.4 by 208.9 mm, and page 5 stands
  // apart because its size comes from a TrimBox. Pages are given as ranges from first to last.
  expect(facts.page_boxes).toMatchObject({
    pages: 6,
    groups: [
      {
        w: 148,
        h: 210,
        trim: false,
        count: 3,
        pages: [
          [1, 2],
          [4, 4],
        ],
      },
      { w: 149.4, h: 208.9 },
      { w: 148, h: 210, trim: true, pages: [[5, 5]] },
      { w: 210, h: 148 },
    ],
  });
});

test('a wrong length of a stream is mended, and nothing of the page is missed', async () => {
  const pdf = new SmallPdf();
  const data = deflateSync('/Cut cs 1 scn 0 0 9 9 re f');
  const resources = '/ColorSpace<</Cut[/Separation/Orange/DeviceCMYK 99 0 R]>>';
  // The first length loses the checksum and five bytes of packed data, the second everything. The
  // spot colour can be reported for the page only if its content is read.
  for (const length of [data.length - 9, 0])
    pdf.page({ content: pdf.rawStream('/Filter/FlateDecode', data, length), resources });
  const { findings, facts } = await inspectInMemory(pdf);
  expect(findings).toMatchObject([
    { code: 'spot_colors', spots: ['Orange'] },
    { code: 'benign_repairs', count: 2, kinds: [{ kind: 'stream_length', count: 2, pages: [1, 2] }] },
  ]);
  // The mended lengths count as repairs and must not turn up again as open warnings.
  expect(facts.structure).toMatchObject({ deep_check: 'done', open_warnings: 0, benign_repairs: 2 });
});

test('a file in which nothing lies where its table says has been guessed together', async () => {
  // The 19 bytes in front push every object away from the offset in the table. They begin with a
  // header of their own, so the file still starts as a PDF does.
  const shifted = Buffer.concat([Buffer.from('%PDF-1.7\n% shifted\n'), new SmallPdf().page().bytes()]);
  expect((await inspectInMemory(shifted)).findings).toMatchObject([{ code: 'structure_repaired', level: 'caution' }]);
});

// The places stand in the order in which the finding has to list them, which is not the order in
// which they are written into the file below.
test.each([
  [['open_action', 'name_dest', 'dests', 'outline'], 'orphan_page_ref', 'caution'],
  [['annot_dest', 'annot_p'], 'orphan_page_ref_minor', 'info'],
  [[], 'orphan_pages', 'info'],
])('finds what leads to a deleted page: %s', async (places, code, level) => {
  const pdf = new SmallPdf();
  const target = `[${pdf.loosePage()} /Fit]`;
  const isWanted = (place: string) => (places as string[]).includes(place);
  // The outline item is added in every case, but hangs in the outline only in the first. In the
  // others it still names the deleted page, and must not count, as nothing leads to it.
  const item = pdf.add(`<</Title(Deleted)/A<</S/GoTo/D${target}>>>>`);
  if (isWanted('outline')) {
    pdf.root = `/OpenAction${target}/Outlines<</First ${item}>>/Dests<</a<</D${target}>>>>/Names<</Dests<</Kids[<</Names[(a)${target}]>>]>>>>`;
  }
  // Cutting off `[` in front and the six characters ` /Fit]` at the end leaves the bare reference
  // to the page.
  const link = `/Annots[<</Subtype/Link/Dest${target}>><</Subtype/Text/P ${target.slice(1, -6)}>>]`;
  pdf.page({ more: isWanted('annot_dest') ? link : '' });
  const [finding, ...others] = (await inspectInMemory(pdf)).findings;
  expect(others).toEqual([]);
  expect(finding).toMatchObject({ code, level, orphans: 1 });
  if (places.length) expect(finding).toMatchObject({ referenced: 1, ref_count: places.length });
  if (places.length) expect((finding as { refs: { where: string }[] }).refs.map(({ where }) => where)).toEqual(places);
});

test('where time runs out, nothing is said that needs the pages that are left', async () => {
  const pdf = new SmallPdf();
  const font = pdf.add('<</Type/Font/Subtype/TrueType/BaseFont/Arial>>');
  const picture = pdf.rawStream(
    '/Subtype/Image/Width 9/Height 9/ColorSpace/DeviceGray/Filter/DCTDecode',
    Buffer.alloc(9),
  );
  pdf.page({ resources: `/Font<</F ${font}>>/XObject<</Im ${picture}>>` });
  // With no time at all, neither the font without a program nor the picture of nine zeros may lead
  // to a finding. The picture is still counted, as one that was not reached.
  const { findings, facts, incomplete } = await inspectInMemory(pdf, 0);
  expect(findings).toEqual([]);
  expect(incomplete).toEqual(['content_streams']);
  expect(facts.structure).toMatchObject({ images: { total: 1, checked: 0, not_reached: 1 } });
});
