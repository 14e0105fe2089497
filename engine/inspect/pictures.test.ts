/*
 * Damages pictures in known ways, puts them into small PDF files and compares the grade that the
 * inspection gives them. The pictures are made once, from one pattern of pixels, as a plain JPEG,
 * a progressive JPEG and packed pixels, and the cases cut or change copies of them. A second test
 * is about use: whether damage counts depends on whether a page draws the picture, directly,
 * through a form or as a mask.
 */
import { deflateSync } from 'node:zlib';
import sharp from 'sharp';
import { expect, test } from 'vitest';
import { inspectInMemory } from '../testing/inspectInMemory.ts';
import { SmallPdf } from '../testing/SmallPdf.ts';

const SIZE = 200;
/**
 * An uneven pattern, so that the JPEG stays large enough: `withHole` needs more than 7000 bytes,
 * since `fill` throws when its end lies beyond the buffer.
 */
const pixels = Buffer.from(Array.from({ length: SIZE * SIZE }, (_, at) => (at * 7 + (at / SIZE) * 13) % 251));
const jpeg = await sharp(pixels, { raw: { width: SIZE, height: SIZE, channels: 1 } })
  .jpeg()
  .toBuffer();
const progressive = await sharp(jpeg).jpeg({ progressive: true }).toBuffer();
/**
 * Stored without compression, so that the flipped bit at byte 9000 alters one pixel and the
 * checksum no longer fits, while everything still unpacks.
 */
const changed = deflateSync(pixels, { level: 0 });
changed[9000]! ^= 1;
/** A part of the upload did not arrive. */
const withHole = (data: Buffer) => Buffer.from(data).fill(0, 6000, 7000);

const IMAGE = `/Type/XObject/Subtype/Image/Width ${SIZE}/Height ${SIZE}/ColorSpace/DeviceGray/BitsPerComponent 8`;
const SHOW = 'q 300 0 0 300 60 150 cm /Im Do Q';

// A plain JPEG runs from top to bottom, so a cut tells what share is lost. A progressive one
// refines the whole picture step by step; a lost step gives no share, hence `unknown`. Of the
// packed pixels, 30,000 of 40,000 are there with a valid checksum, so only the size of the picture
// shows the missing 25 per cent.
test.each([
  ['JPEG: whole', 'DCTDecode', jpeg, undefined],
  [
    'JPEG: without its end mark',
    'DCTDecode',
    jpeg.subarray(0, -2),
    { code: 'image_damage_minor', count: 1, pages: [1] },
  ],
  ['JPEG: cut off', 'DCTDecode', jpeg.subarray(0, jpeg.length / 2), { code: 'image_damage', grade: 'partial' }],
  ['JPEG: a piece of it is empty', 'DCTDecode', withHole(jpeg), { code: 'image_damage', grade: 'partial' }],
  [
    'JPEG: nothing but zeros',
    'DCTDecode',
    Buffer.alloc(5000),
    { code: 'image_missing', grade: 'missing', missing_pct: 100 },
  ],
  ['JPEG in steps: whole', 'DCTDecode', progressive, undefined],
  [
    'JPEG in steps: without its end mark',
    'DCTDecode',
    progressive.subarray(0, -2),
    { code: 'image_damage_minor', count: 1, pages: [1] },
  ],
  [
    'JPEG in steps: the last of them missing',
    'DCTDecode',
    progressive.subarray(0, -5000),
    { code: 'image_damage', grade: 'unknown' },
  ],
  [
    'JPEG in steps: a piece of it is empty',
    'DCTDecode',
    withHole(progressive),
    { code: 'image_damage', grade: 'unknown' },
  ],
  ['packed pixels: whole', 'FlateDecode', deflateSync(pixels), undefined],
  [
    'packed pixels: a quarter is not there',
    'FlateDecode',
    deflateSync(pixels.subarray(0, (SIZE * SIZE * 3) / 4)),
    { code: 'image_damage', grade: 'partial', missing_pct: 25 },
  ],
  [
    'packed pixels: no data',
    'FlateDecode',
    Buffer.alloc(0),
    { code: 'image_missing', grade: 'missing', missing_pct: 100 },
  ],
  ['packed pixels: one of them has changed', 'FlateDecode', changed, { code: 'image_damage', grade: 'unknown' }],
  ['packed twice: whole', 'FlateDecode/DCTDecode', deflateSync(jpeg), undefined],
])('a picture is graded by what can be seen of it: %s', async (_, filter, data, expected) => {
  const pdf = new SmallPdf();
  const picture = pdf.rawStream(`${IMAGE}/Filter[/${filter}]`, data);
  pdf.page({ content: SHOW, resources: `/XObject<</Im ${picture}>>` });
  const { findings, facts } = await inspectInMemory(pdf);
  // A damaged picture counts as checked too; `checked` says that an answer was found, not that it
  // was good.
  expect(facts.structure?.images).toMatchObject({ total: 1, checked: 1, not_reached: 0 });
  if (!expected) {
    expect(findings).toEqual([]);
    return;
  }
  // The two fields are preset so that they can be taken out of every case; what is left over
  // describes the picture itself.
  const { code, count, pages, ...image } = { count: undefined, pages: undefined, ...expected };
  expect(findings).toMatchObject([{ code }]);
  // Minor damage is reported with count and pages only, without a list of pictures.
  if (count) expect(findings).toMatchObject([{ count, pages }]);
  else expect(findings).toMatchObject([{ images: [{ obj: '3 0', filter, pages: [1], use: 'drawn', ...image }] }]);
});

// The way to the damage leads from the page to a form, to a whole picture and then to its empty
// mask. The other empty picture is named in the resources of the page, but no operator draws it.
test('damage does not matter in a picture that no page draws; the mask of one that it draws does', async () => {
  const empty = Buffer.alloc(300);
  const pdf = new SmallPdf();
  const mask = pdf.rawStream(`${IMAGE}/Filter/DCTDecode`, empty);
  const picture = pdf.rawStream(`${IMAGE}/Filter/DCTDecode/SMask ${mask}`, jpeg);
  const unused = pdf.rawStream(`${IMAGE}/Filter/DCTDecode`, empty);
  const hidden = pdf.stream(`/Type/XObject/Subtype/Form/BBox[0 0 9 9]/Resources<</XObject<</Im ${picture}>>>>`, SHOW);
  pdf.page({ content: '/Fm Do', resources: `/XObject<</Fm ${hidden}/Unused ${unused}>>` });
  // Cutting ` R` off the reference leaves number and generation, as findings write them.
  expect((await inspectInMemory(pdf)).findings).toMatchObject([
    { code: 'image_missing', count: 1, pages: [1], images: [{ obj: mask.slice(0, -2) }] },
    { code: 'image_damage_unused', count: 1 },
  ]);
});
