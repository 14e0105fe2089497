import { expect, test } from 'vitest';
import { readOperations } from './contentStream.ts';
import { GraphicsState, operatorsFor, START, type State } from './GraphicsState.ts';
import * as mupdf from './mupdf.ts';

const pdf = new mupdf.PDFDocument();
const font = (name: string) => pdf.addObject({ Type: 'Font', BaseFont: name });
const resources = pdf.addObject({
  ColorSpace: { Gold: [pdf.newName('Separation'), pdf.newName('Gold')] },
  Font: { A: font('Arial') },
  ExtGState: {
    Text: { Font: [font('Batang'), 12] },
    Lines: { LW: 3, D: [[4, 2], 1] },
    Mix: { BM: [pdf.newName('Multiply'), pdf.newName('Darken')], OP: true, OPM: 1 },
    Areas: { OP: true, op: false },
    Plain: { BM: 'Compatible' },
  },
});

/** The state at the end; of colours and fonts the names by which they were chosen. */
function stateAfter(content: string, only?: ReadonlySet<string>): State<string, string> {
  const start = { ...START, fill: 'black', stroke: 'black' };
  const state = new GraphicsState<string, string>(resources, start, {
    inks: {
      of: ({ operator, numbers }) => `${numbers} ${operator}`,
      in: (space, { operands }) => (space.isArray() ? space.get(1).asName() : String(operands[0])),
      mixed: (ink, { numbers }) => `${ink} ${numbers}`,
    },
    fontOf: (object) => object.get('BaseFont').asName(),
  });
  for (const operation of readOperations(Buffer.from(content), only)) state.apply(operation);
  return state.now;
}

test.each<[content: string, state: Partial<State<string, string>>]>([
  ['2 0 0 2 0 0 cm 1 0 0 1 5 0 cm', { matrix: [2, 0, 0, 2, 10, 0] }],
  ['5 w [1 2] 3 d /Lines gs', { lineWidth: 3, dashes: [4, 2], dashStart: 1 }],
  ['1 0 0 rg 0.5 G', { fill: '1,0,0 rg', stroke: '0.5 G' }],
  ['/Gold cs 1 scn 0.5 scn /DeviceRGB CS', { fill: 'Gold 1 0.5', stroke: '/DeviceRGB' }],
  ['/A 9 Tf', { font: 'Arial', fontSize: 9 }],
  ['/A 9 Tf /Text gs', { font: 'Batang', fontSize: 12 }],
  ['/A 9 Tf /Unknown 5 Tf /Unknown gs', { font: null, fontSize: 5 }],
  ['3 Tc 4 Tw 80 Tz 5 Ts 2 Tr', { letterSpace: 3, wordSpace: 4, stretch: 0.8, rise: 5, textMode: 2 }],
  ['7 TL 1 -9 TD 2 1 (a) "', { leading: 9, wordSpace: 2, letterSpace: 1 }],
  ['/Mix gs', { blendMode: 'Multiply', overprintsFill: true, overprintsStroke: true, overprintMode: 1 }],
  ['/Mix gs /Areas gs /Plain gs', { blendMode: 'Normal', overprintsFill: false, overprintsStroke: true }],
  ['Q 1 g q 2 w q 0 g /Text gs /Mix gs Q', { fill: '1 g', lineWidth: 2, font: undefined, blendMode: 'Normal' }],
])('%s', (content, state) => {
  expect(stateAfter(content)).toMatchObject(state);
});

test('each part is known to whoever reads only the operators for it', () => {
  const all =
    '2 0 0 2 0 0 cm 5 w [1 2] 3 d 1 g 1 G /Gold cs /Gold CS 1 sc 1 SC 0 scn 0 SCN /A 9 Tf 3 Tc 4 Tw 80 Tz 7 TL 1 1 TD ' +
    '5 Ts 2 Tr 2 1 (a) " q 0 w Q /Mix gs 0 0 1 rg 0 0 1 RG 0 0 0 1 k 0 0 0 1 K /Lines gs /Text gs';
  const ends = [...readOperations(Buffer.from(all))].map(({ end }) => all.slice(0, end));
  const parts = Object.keys(START) as (keyof State)[];
  for (const content of ends) {
    const whole = stateAfter(content);
    for (const part of parts) expect(stateAfter(content, operatorsFor([part], []))[part]).toEqual(whole[part]);
  }
});
