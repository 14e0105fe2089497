import { expect, test } from 'vitest';
import { CutLineFinder } from './CutLineFinder.ts';
import * as mupdf from './mupdf.ts';

const pdf = new mupdf.PDFDocument();
const layer = (name: string) => pdf.addObject({ Type: 'OCG', Name: pdf.newString(name) });
const ink = (name: string) =>
  pdf.addObject([pdf.newName('Separation'), pdf.newName(name), pdf.newName('DeviceGray'), {}]);
const inks = (...names: string[]) =>
  pdf.addObject([pdf.newName('DeviceN'), names.map((name) => pdf.newName(name)), pdf.newName('DeviceGray'), {}]);
const form = pdf.addStream('/Cut CS 1 SCN 0 0 5 5 re S 0 g 1 1 1 1 re f', {
  Type: 'XObject',
  Subtype: 'Form',
  BBox: [0, 0, 9, 9],
  Resources: { ColorSpace: { Cut: ink('CutContour') } },
});
const shape = pdf.addStream('0 0 5 5 re S', { Type: 'XObject', Subtype: 'Form', BBox: [0, 0, 9, 9] });
const resources = {
  ColorSpace: { Cut: ink('CutContour'), Gold: ink('Gold'), Mix: inks('Cyan', 'CutContour') },
  Properties: { Cut: layer('CutContour'), Art: layer('Art') },
  XObject: { Form: form, Shape: shape },
  ExtGState: { Lines: { LW: 3, D: [[4, 2], 1] } },
};

function read(content: string, finder = new CutLineFinder(['CutContour'])) {
  pdf.insertPage(-1, pdf.addPage([0, 0, 100, 100], 0, resources, content));
  return finder.readPage(pdf.loadPage(pdf.countPages() - 1) as mupdf.PDFPage);
}

function leave(content: string, drawn = form) {
  const finder = new CutLineFinder(['CutContour']);
  const { lines, rest } = read(content, finder);
  const text = (bytes: Uint8Array | undefined) => bytes && Buffer.from(bytes).toString().trim().replace(/\s+/g, ' ');
  return { lines: lines.length, rest: text(rest), form: text(finder.restOfForm(drawn.asIndirect())) };
}

test.each([
  ['a line in the ink', '1 w /Cut CS 1 SCN 0 0 m 9 9 l S 0 G 1 1 m 2 2 l S', 1, '1 w /Cut CS 1 SCN 0 G 1 1 m 2 2 l S'],
  ['an area with its outline in the ink', '/Cut CS 0 0 9 9 re b*', 1, '/Cut CS 0 0 9 9 re f*'],
  ['a line around an area in the ink', '/Cut cs 0 0 9 9 re b', 1, '/Cut cs 0 0 9 9 re s'],
  [
    'a line that cuts off what follows',
    '/Cut CS 0 0 9 9 re W S 0 0 5 5 re f',
    1,
    '/Cut CS 0 0 9 9 re W n 0 0 5 5 re f',
  ],
  [
    'all on the layer, but not the colours that outlast it',
    '/OC /Cut BDC /Span BMC 1 0 0 rg 0 0 9 9 re f EMC /Form Do EMC 1 1 2 2 re f',
    3,
    '/Span BMC 1 0 0 rg EMC 1 1 2 2 re f',
  ],
  [
    'of mixed inks what has some of it',
    '/Mix cs 1 0 scn 0 0 9 9 re f /Mix CS 0 1 SCN 1 1 m 2 2 l S',
    1,
    '/Mix cs 1 0 scn 0 0 9 9 re f /Mix CS 0 1 SCN',
  ],
  [
    'a word, but not its place on the line',
    "(a)Tj/Cut cs(b)Tj 2 Tr(c)' 0 g(d)Tj",
    0,
    "(a)Tj/Cut cs 1 Tr [1 1000000] 2 d (b)Tj 0 Tr [] 0 d 2 Tr 1 Tr (c)' 2 Tr 0 g(d)Tj",
  ],
  ['nothing of other layers and inks', '/OC /Art BDC /Gold CS 0 0 9 9 re S EMC', 0, undefined],
])('leaves out %s', (_, content, lines, rest) => {
  expect(leave(content)).toEqual({ lines, rest, form: undefined });
});

test('forms lose their cut lines too, and are read once for all places where they stand', () => {
  const found = leave('q 1 0 0 1 9 9 cm /Form Do Q /Form Do');
  expect(found).toEqual({ lines: 2, rest: undefined, form: '/Cut CS 1 SCN 0 g 1 1 1 1 re f' });
});

test('a cut line has the width and the dashes that other settings bring', () => {
  const [line] = read('/Cut CS 1 SCN /Lines gs 0 0 9 9 re S').lines;
  expect(line?.pen).toEqual({ width: 3, dashes: [4, 2], dashStart: 1 });
});

test.each([
  ['/Shape Do /Cut CS 1 SCN /Shape Do', '/Shape Do /Cut CS 1 SCN'],
  ['q /Cut CS 1 SCN /Shape Do Q /Shape Do', 'q /Cut CS 1 SCN Q /Shape Do'],
])('a form that is a cut line only in the ink of one place stays whole in the other', (content, rest) => {
  expect(leave(content, shape)).toEqual({ lines: 1, rest, form: undefined });
});
