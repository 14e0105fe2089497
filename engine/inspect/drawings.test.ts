/*
 * Checks what the inspection tells about spot colours, layers and annotations. Each test builds a
 * small PDF from raw operators and dictionaries, inspects it in memory and compares the findings.
 * The first two are tables in which only the content, and for layers the settings, change from
 * case to case. Their expected findings name just the fields that matter there, while the last
 * test compares everything.
 */
import { expect, test } from 'vitest';
import type { Finding } from '../../app/shared/intake/inspectCommand.ts';
import { inspectInMemory } from '../testing/inspectInMemory.ts';
import { SmallPdf } from '../testing/SmallPdf.ts';

const ink = (name: string) => `[/Separation/${name}/DeviceCMYK 99 0 R]`;
/**
 * The name of the resource differs from that of the ink: content selects Cut, and the finding must
 * say CutContour. Mixed holds a process ink and two spot inks, so 1 0 0.5 takes Cyan and Red but
 * no Blue, and only Red is reported.
 */
const SPOTS = `/ColorSpace<</Orange ${ink('Orange')}/Cut ${ink('CutContour')}/All ${ink('All')}/Mixed[/DeviceN[/Cyan/Blue/Red]/DeviceCMYK 99 0 R]>>`;
const EFFECTS = '/ExtGState<</Multiply<</BM/Multiply>>/Over<</OP true/op true>>>>';
const PAPER = '0 0 0 0.1 k 0 0 400 400 re f ';

// The places decide the cases with shadows. The spot colour covers 0 to 99 both ways, and a shadow
// from 50 to 149 meets it. Moved by 100 it begins at 150 and misses it, though its operands are
// the same. The clipped one is drawn from 0 to 300, but the clip leaves only 200 to 209 across.
test.each<[string, string, Partial<Finding>[]]>([
  [
    'cut lines are no printing ink',
    '/Orange cs 1 scn 0 0 9 9 re f /Cut CS 1 SCN 0 0 9 9 re S',
    [{ code: 'spot_colors', spots: ['Orange'], excluded: ['CutContour'] }],
  ],
  [
    'nor are marks for all plates, process inks, and inks of which nothing is taken',
    '/All cs 1 scn 0 0 9 9 re f /Mixed cs 1 0 0.5 scn 0 0 9 9 re f',
    [{ code: 'spot_colors', spots: ['Red'], excluded: [] }],
  ],
  [
    'a shadow on a spot colour',
    '/Orange cs 1 scn 0 0 99 99 re f q /Multiply gs 0 0 0 0.5 k 50 50 99 99 re f Q',
    [
      { code: 'spot_blend_risk', spots: ['Orange'], blend_modes: ['Multiply'], overprint: false },
      { code: 'spot_colors' },
    ],
  ],
  [
    'a shadow beside it',
    '/Orange cs 1 scn 0 0 99 99 re f q /Multiply gs 0 0 0 0.5 k 1 0 0 1 100 100 cm 50 50 99 99 re f Q',
    [{ code: 'spot_colors' }],
  ],
  [
    'a shadow that is clipped away from it',
    '/Orange cs 1 scn 0 0 99 99 re f q 200 0 9 9 re W n /Multiply gs 0 0 0 0.5 k 0 0 300 300 re f Q',
    [{ code: 'spot_colors' }],
  ],
  [
    'a spot colour that overprints a picture',
    `${PAPER}/Over gs /Orange cs 1 scn 9 9 9 9 re f`,
    [{ code: 'spot_blend_risk', spots: ['Orange'], blend_modes: [], overprint: true }, { code: 'spot_colors' }],
  ],
  [
    'black that overprints it, as all text does',
    '/Orange cs 1 scn 0 0 99 99 re f /Over gs 0 0 0 1 k 9 9 9 9 re f',
    [{ code: 'spot_colors' }],
  ],
  ['a shadow without spot colours', `${PAPER}/Multiply gs 9 9 9 9 re f`, []],
])('spot colours: %s', async (_, content, expected) => {
  const { findings } = await inspectInMemory(new SmallPdf().page({ content, resources: SPOTS + EFFECTS }));
  expect(findings).toMatchObject(expected);
  // The length is compared so that a further finding fails the case as well.
  expect(findings).toHaveLength(expected.length);
});

const AREA = '0 0 9 9 re f ';

// The uses count stretches of marked content and not single fills: the first case paints three
// areas, two of them in one stretch, and expects 2. A stretch that paints nothing is not reported.
test.each<[string, { settings: string; content: string; expected: Partial<Finding>[] }]>([
  [
    'switched off',
    {
      settings: '/OFF[LAYER]',
      content: `/OC /L BDC ${AREA} /Span BMC ${AREA} EMC EMC /OC /L BDC ${AREA} EMC`,
      expected: [{ code: 'hidden_layer_content', count: 1, layers: ['Draft'], uses: 2, complex: false, pages: [1] }],
    },
  ],
  ['switched off, with nothing on it', { settings: '/OFF[LAYER]', content: '/OC /L BDC 0 g EMC', expected: [] }],
  [
    'off unless said otherwise',
    { settings: '/BaseState/OFF/ON[]', content: '/Fm Do', expected: [{ code: 'hidden_layer_content', uses: 1 }] },
  ],
  [
    'shown on the screen, not printed',
    {
      settings: '/AS[<</Event/Print/Category[/Print]/OCGs[LAYER]>>]',
      content: `/OC /L BDC ${AREA} EMC`,
      expected: [{ code: 'hidden_layer_content' }],
    },
  ],
  [
    'hidden by a rule',
    {
      settings: '/OFF[LAYER]',
      content: `/OC /Rule BDC ${AREA} EMC`,
      expected: [{ code: 'hidden_layer_content', complex: true }],
    },
  ],
  ['shown by a rule', { settings: '/OFF[LAYER]', content: `/OC /Opposite BDC ${AREA} EMC`, expected: [] }],
  [
    'with crop marks',
    { settings: '', content: `/OC /Marks BDC ${AREA} EMC`, expected: [{ code: 'printer_marks_layer', pages: [1] }] },
  ],
])('a layer %s', async (_, { settings, content, expected }) => {
  const pdf = new SmallPdf();
  // The wish not to be printed takes effect only where the settings name the layer under AS for
  // the event Print. In the other cases it changes nothing.
  const layer = pdf.add('<</Type/OCG/Name(Draft)/Usage<</Print<</PrintState/OFF>>>>>>');
  const marks = pdf.add("<</Type/OCG/Name(Printer's Marks)>>");
  // The form itself belongs to the layer, so it is hidden even where content draws it outside
  // marked content.
  const form = pdf.stream(`/Type/XObject/Subtype/Form/BBox[0 0 9 9]/OC ${layer}`, AREA);
  // With the layer off, Rule hides its content, as it asks for all layers to be on, and Opposite
  // shows its content, as it asks for the layer not to be on.
  const rules = `/Rule<</Type/OCMD/OCGs[${layer}]/P/AllOn>>/Opposite<</Type/OCMD/VE[/Not ${layer}]>>`;
  pdf.root = `/OCProperties<</OCGs[${layer}]/D<<${settings.replace('LAYER', layer)}>>>>`;
  pdf.page({ content, resources: `/Properties<</L ${layer}/Marks ${marks}${rules}>>/XObject<</Fm ${form}>>` });
  const { findings } = await inspectInMemory(pdf);
  expect(findings).toMatchObject(expected);
  expect(findings).toHaveLength(expected.length);
});

test('comments and fields are told when they leave ink on paper', async () => {
  const pdf = new SmallPdf();
  const look = (content: string) => `/AP<</N ${pdf.stream('/Subtype/Form/BBox[0 0 9 9]', content)}>>`;
  // The flag 4 stands for printing, and 6 is 4 + 2, where 2 hides. The first three count. Two of
  // them are white boxes: the FreeText fills with white in its look, and the Square has no look
  // but a white inner colour. The link has a border of width 0 and leaves no ink.
  const comments = [
    `/Subtype/Stamp/F 4${look('1 0 0 rg 0 0 9 9 re f')}`,
    `/Subtype/FreeText/F 4${look('1 g 0 0 9 9 re f')}`,
    '/Subtype/Square/F 4/IC[1 1 1]',
    `/Subtype/Stamp/F 0${look(AREA)}`, // Only on the screen.
    `/Subtype/Stamp/F 6${look(AREA)}`, // Hidden.
    '/Subtype/Link/F 4/Border[0 0 0]',
  ];
  // Only the first field counts, as it alone has a look that draws something.
  const fields = [
    `/Subtype/Widget/F 4/FT/Tx/V(name)${look('BT (name) Tj ET')}`,
    `/Subtype/Widget/F 4/FT/Tx/V()${look('/Tx BMC EMC')}`, // Not filled in.
    '/Subtype/Widget/F 4/FT/Btn/AS/Off', // It has a state, and no look for any.
  ];
  // Comments go on page 1 and fields on page 2, which keeps pages and widget_pages apart in the
  // result.
  for (const annotations of [comments, fields]) {
    pdf.page({ more: `/Annots[${annotations.map((each) => `<<${each}/Rect[0 0 9 9]>>`).join('')}]` });
  }
  expect((await inspectInMemory(pdf)).findings).toEqual([
    {
      code: 'print_annots',
      level: 'caution',
      count: 3,
      page_count: 1,
      pages: [1],
      subtypes: ['Stamp', 'FreeText', 'Square'],
      white_boxes: 2,
      widgets: 1,
      widget_page_count: 1,
      widget_pages: [2],
    },
  ]);
});
