/*
 * Builds small PDFs in memory, inspects them and compares the findings about fonts. What SmallPdf
 * returns for an added object or stream is a reference to write into other dictionaries, so parts
 * are made before whatever names them, and the page comes last. The expectations fix the number of
 * findings as well, so any further finding about one of these files fails its test.
 */
import { expect, test } from 'vitest';
import { openTypeFont } from '../testing/compactFont.ts';
import { inspectInMemory } from '../testing/inspectInMemory.ts';
import { SmallPdf } from '../testing/SmallPdf.ts';

/**
 * Without a FontDescriptor there is no font program. The tag before the plus sign marks a subset
 * and is missing from the name in the findings.
 */
const ARIAL = '<</Type/Font/Subtype/TrueType/BaseFont/ABCDEF+Arial>>';

test.each([
  ['text in it', '/F 9 Tf (a b) Tj', 'fonts_not_embedded'],
  ['text in a form', '/F 9 Tf /Fm Do', 'fonts_not_embedded'],
  ['blanks alone', '/F 9 Tf (  ) Tj [( )-200( )] TJ', 'unused_font_refs'],
  ['invisible text alone', '/F 9 Tf 3 Tr (ab) Tj', 'unused_font_refs'],
  ['no text', '', 'unused_font_refs'],
])('a font that the file does not hold matters where a page shows it: %s', async (_, text, code) => {
  const pdf = new SmallPdf();
  // The form sets no font of its own: its letter takes the one that the page chose with Tf before
  // Do.
  const form = pdf.stream('/Type/XObject/Subtype/Form/BBox[0 0 9 9]', 'BT (a) Tj ET');
  const resources = `/Font<</F ${pdf.add(ARIAL)}>>/XObject<</Fm ${form}>>`;
  pdf.page({ content: `BT ${text} ET`, resources });
  const { findings } = await inspectInMemory(pdf);
  // An embedded font would give neither code; for this one, the text decides which of the two
  // appears.
  const isShown = code === 'fonts_not_embedded';
  expect(findings.find((finding) => finding.code === code)).toEqual(
    isShown
      ? { code, level: 'caution', fonts: [{ name: 'Arial', forms: ['TrueType'], identity: false }] }
      : { code, level: 'info', names: ['Arial'], count: 1 },
  );
  expect(findings).toHaveLength(text.includes('3 Tr') ? 2 : 1); // Hidden text is told as such too.
});

test.each([
  [[1, 2, 3], 'info', 0, []],
  [[3, 2, 1], 'caution', 2, ['A', 'C']],
])(
  'outlines of another kind than promised change letters when their numbers differ: %j',
  async (numbers, level, affected, examples) => {
    const pdf = new SmallPdf();
    // The numbers belong to the codes 1, 2 and 3 in turn. With [3, 2, 1] only the middle one keeps
    // its own, so A and C are affected and B is not.
    const program = pdf.stream('/Subtype/OpenType', openTypeFont(numbers));
    const child = `<</Subtype/CIDFontType2/FontDescriptor<</FontFile3 ${program}>>>>`;
    // Gives the codes their letters for the examples: 1 is A by itself, and the range from 2 to 3
    // starts at B, which makes 3 a C.
    const unicode = pdf.stream(
      '',
      '1 beginbfchar <0001> <0041> endbfchar 1 beginbfrange <0002> <0003> <0042> endbfrange',
    );
    const font = `<</Subtype/Type0/BaseFont/Sample/Encoding/Identity-H/DescendantFonts[${child}]/ToUnicode ${unicode}>>`;
    pdf.page({ content: 'BT /F 9 Tf <000100020003> Tj ET', resources: `/Font<</F ${font}>>` });
    const fonts = [{ name: 'Sample', affected, examples, hidden_only: false }];
    expect((await inspectInMemory(pdf)).findings).toEqual([{ code: 'font_type_mismatch', level, fonts }]);
  },
);

test('fonts whose letters are drawings are counted, with who shares them and their RGB colours', async () => {
  const pdf = new SmallPdf();
  // The operator at the end decides about colour: letters with d1 take the colour of the text,
  // those with d0 set their own.
  const drawn = (letter: string) => pdf.stream('', `9 0 0 0 9 9 ${letter}`);
  const plain = pdf.add(`<</Subtype/Type3/Name/Plain/CharProcs<</a ${drawn('d1')}/b ${drawn('d1')}>>>>`);
  // Its letters bring their own colours.
  const colorful = pdf.add(`<</Subtype/Type3/Name/Colorful/CharProcs<</a ${drawn('d0')}>>>>`);
  const resources = `/Font<</P ${plain}/C ${colorful}>>`;
  const form = pdf.stream(`/Type/XObject/Subtype/Form/BBox[0 0 9 9]/Resources<<${resources}>>`, 'BT /C 9 Tf (a) Tj ET');
  // Two uses of red count; the last letter is grey-scale black and does not.
  pdf.page({ content: 'BT /P 9 Tf 1 0 0 rg (a) Tj (b) Tj 0 g (a) Tj ET', resources });
  // Blue comes through a named colour space, which has to be resolved to be told as RGB. The red
  // set before the form must not count, since the form writes with the d0 font.
  pdf.page({
    content: 'BT /P 9 Tf /Rgb cs 0 0 1 sc (a) Tj ET 1 0 0 rg /Fm Do',
    resources: `${resources}/ColorSpace<</Rgb/DeviceRGB>>/XObject<</Fm ${form}>>`,
  });
  pdf.page({ content: '/Fm Do', resources: `/XObject<</Fm ${form}>>` });
  // Both fonts stand in the resources of pages 1 and 2, but only Plain is written with directly
  // there, so one font is shared with one extra copy. Colorful is shared through the form on pages
  // 2 and 3.
  expect((await inspectInMemory(pdf)).findings).toMatchObject([
    {
      code: 'type3_fonts',
      dicts: 2,
      count: 2,
      glyphs: 3,
      fonts: ['Plain', 'Colorful'],
      pages: [1, 2, 3],
      page_count: 3,
    },
    { code: 'type3_shared', fonts: 1, copies: 1, pages: [1, 2] },
    { code: 'type3_shared_form', fonts: 1, pages: [2, 3] },
    {
      code: 'type3_rgb_text',
      count: 3,
      pages: [1, 2],
      colors: [
        { rgb: [1, 0, 0], uses: 2 },
        { rgb: [0, 0, 1], uses: 1 },
      ],
    },
  ]);
});

test('fonts of Apple systems are told by their name and by the first letters of their program', async () => {
  const pdf = new SmallPdf();
  // Only the first four bytes matter to the check; the rest is filler.
  const program = pdf.stream('/Length1 8', 'true....');
  // The name starts with a dot only once the subset tag is gone.
  const font = `<</Subtype/TrueType/BaseFont/ABCDEF+.SFNS/FontDescriptor<</FontFile2 ${program}>>>>`;
  pdf.page({ content: 'BT /F 9 Tf (a) Tj ET', resources: `/Font<</F ${font}>>` });
  expect((await inspectInMemory(pdf)).findings).toMatchObject([
    { code: 'apple_truetype_header', level: 'info', count: 1, fonts: ['.SFNS'], pages: [1] },
    { code: 'apple_system_fonts', level: 'info', count: 1, fonts: ['.SFNS'], pages: [1] },
  ]);
});

test('a font whose program is damaged wants a look at the letters, unless nobody writes with it', async () => {
  // No valid Flate data: the low four bits of the first byte would have to be 8, for deflate.
  const program = Buffer.alloc(300, 7);
  for (const content of ['BT /F 9 Tf (a) Tj ET', '0 0 9 9 re f']) {
    const pdf = new SmallPdf();
    const file = pdf.rawStream('/Filter/FlateDecode', program);
    const font = `<</Subtype/TrueType/BaseFont/Sample/FontDescriptor<</FontFile2 ${file}>>>>`;
    pdf.page({ content, resources: `/Font<</F ${font}>>` });
    const repaired = { code: 'structure_repaired', level: 'caution', warnings: expect.any(Number), deep_problems: 1 };
    // The rectangle needs no font, so the same damage in the resources must stay without any
    // finding.
    expect((await inspectInMemory(pdf)).findings).toEqual(content.startsWith('BT') ? [repaired] : []);
  }
});
