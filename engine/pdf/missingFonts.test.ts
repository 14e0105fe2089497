import { expect, test } from 'vitest';
import { missingFonts } from './missingFonts.ts';
import * as mupdf from './mupdf.ts';

const pdf = new mupdf.PDFDocument();
const font = (name: string, more = {}) => pdf.addObject({ Type: 'Font', Subtype: 'Type1', BaseFont: name, ...more });
const whole = font('ABCDEF+Own', { FontDescriptor: { FontFile3: pdf.addStream('', {}) } });
const batang = font('Batang', { Subtype: 'Type0', DescendantFonts: [font('Batang', { FontDescriptor: {} })] });
const drawing = (name: string, kind = {}) =>
  pdf.addStream('BT (a) Tj /Other 9 Tf (a) Tj ET', {
    BBox: [0, 0, 9, 9],
    Resources: { Font: { Other: font(name) } },
    ...kind,
  });
const resources = {
  Font: { Own: whole, Helv: font('Helvetica'), Batang: batang },
  XObject: {
    Form: drawing('ABCDEF+Courier', { Subtype: 'Form' }),
    Inner: pdf.addStream('BT (a) Tj ET', { Subtype: 'Form', BBox: [0, 0, 9, 9] }),
  },
  Pattern: { Tile: drawing('Dotum', { PatternType: 1 }) },
  ExtGState: {
    Dodum: { Font: [font('Dodum'), 9] },
    Masked: { SMask: { S: 'Luminosity', G: drawing('Gulim', { Subtype: 'Form' }) } },
  },
};

test.each([
  ['text in three fonts', 'BT /Own 9 Tf (a) Tj /Helv 9 Tf (a) Tj /Batang 9 Tf [(a)] TJ ET', ['Helvetica', 'Batang']],
  ['a font that is only named', 'BT /Helv 9 Tf () Tj /Own 9 Tf (a) Tj ET', []],
  ['words under a scanned page', 'q 3 Tr BT /Helv 9 Tf (a) Tj ET Q', []],
  ['text in a form', '/Form Do', ['Courier']],
  ['text in a form that goes on with the font of its page', '/Inner Do BT /Helv 9 Tf ET /Inner Do', ['Helvetica']],
  ['a font that comes with other settings', '/Dodum gs BT (a) Tj ET', ['Dodum']],
  ['text in a pattern and in a mask', '/Pattern cs /Tile scn /Masked gs /Unknown gs 0 0 9 9 re f', ['Dotum', 'Gulim']],
])('finds the fonts that a file does not hold: %s', (_, content, names) => {
  pdf.insertPage(-1, pdf.addPage([0, 0, 100, 100], 0, resources, content));
  expect(missingFonts(pdf.loadPage(pdf.countPages() - 1) as mupdf.PDFPage)).toEqual(names);
});
