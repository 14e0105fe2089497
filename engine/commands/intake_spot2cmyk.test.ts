import { copyFileSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import sharp from 'sharp';
import { beforeEach, expect, onTestFinished, test } from 'vitest';
import type { Type3RgbOptions } from '../../app/shared/intake/spot2cmykCommand.ts';
import * as mupdf from '../pdf/mupdf.ts';
import { withPdf } from '../pdf/openPdf.ts';
import { SmallPdf } from '../testing/SmallPdf.ts';
import { run } from './intake_spot2cmyk.ts';

let folder: string;
let input: string;
let output: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'colours-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  input = join(folder, 'input.pdf');
  output = join(folder, 'output.pdf');
});

function convert(pdf: SmallPdf, letters?: Type3RgbOptions) {
  writeFileSync(input, pdf.bytes());
  const wanted = letters ? { spot: false, type3_rgb: letters } : { spot: true };
  return run({ type: 'intake_spot2cmyk', input, output, deadline_s: 60, ...wanted }, () => undefined);
}

const tint = (mix: string) => `<</FunctionType 2/Domain[0 1]/C0[0 0 0 0]/C1[${mix}]/N 1>>`;
const ORANGE = `[/Separation/Orange/DeviceCMYK${tint('0 0.5 1 0')}]`;
const BLUE = `[/Separation/Blue/DeviceCMYK${tint('1 0.4 0 0')}]`;
/** Two amounts: that of the orange becomes magenta, that of the blue cyan. */
const BOTH = '[/DeviceN[/Orange/Blue]/DeviceCMYK<</FunctionType 4/Domain[0 1 0 1]/Range[0 1 0 1 0 1 0 1]';

/** What is printed in the middle of the page, in per cent, as it would be without any ink of its own. */
const inks = (path = output) =>
  withPdf(path, (pdf) => {
    const page = pdf.loadPage(0).toPixmap(mupdf.Matrix.identity, mupdf.ColorSpace.DeviceCMYK);
    const at = Math.floor(page.getHeight() / 2) * page.getStride() + Math.floor(page.getWidth() / 2) * 4;
    return Array.from(page.getPixels().subarray(at, at + 4), (byte) => Math.round(byte / 2.55));
  });

const SQUARE: [number, number] = [100, 100];
const FILL = '0 0 100 100 re f ';

test('cases', async () => {
  const gray = await sharp({ create: { width: 8, height: 8, channels: 3, background: '#404040' } })
    .grayscale()
    .jpeg()
    .toBuffer();
  const image = (space: string, bits: number, data: Uint8Array | string, more = '') => (pdf: SmallPdf) =>
    pdf.stream(
      `/Type/XObject/Subtype/Image/Width 8/Height 8/BitsPerComponent ${bits}/ColorSpace ${space}${more}`,
      data,
    );
  const both = (pdf: SmallPdf) => {
    const rule = pdf.stream(
      '/FunctionType 4/Domain[0 1 0 1]/Range[0 1 0 1 0 1 0 1]',
      '{exch 0 exch 0 exch 4 1 roll pop 0 }',
    );
    return `[/DeviceN[/Orange/Blue]/DeviceCMYK ${rule}]`;
  };
  void BOTH;
  const ramp = '<</FunctionType 2/Domain[0 1]/C0[0]/C1[1]/N 1>>';
  const cases: [string, (pdf: SmallPdf) => { content: string; resources: string }][] = [
    ['plain', () => ({ content: `/O cs 0.4 scn ${FILL}`, resources: `/ColorSpace<</O ${ORANGE}>>` })],
    ['initial', () => ({ content: `/O cs ${FILL}`, resources: `/ColorSpace<</O ${ORANGE}>>` })],
    [
      'image8',
      (pdf) => ({
        content: 'q 100 0 0 100 0 0 cm /I Do Q',
        resources: `/XObject<</I ${image(ORANGE, 8, new Uint8Array(64).fill(102))(pdf)}>>`,
      }),
    ],
    [
      'image1 inverted',
      (pdf) => ({
        content: 'q 100 0 0 100 0 0 cm /I Do Q',
        resources: `/XObject<</I ${image(ORANGE, 1, new Uint8Array(8), '/Decode[1 0]')(pdf)}>>`,
      }),
    ],
    [
      'jpeg',
      (pdf) => ({
        content: 'q 100 0 0 100 0 0 cm /I Do Q',
        resources: `/XObject<</I ${image(ORANGE, 8, gray, '/Filter/DCTDecode')(pdf)}>>`,
      }),
    ],
    [
      'indexed',
      (pdf) => ({
        content: 'q 100 0 0 100 0 0 cm /I Do Q',
        resources: `/XObject<</I ${image(`[/Indexed ${ORANGE} 1 <0080>]`, 8, new Uint8Array(64).fill(1))(pdf)}>>`,
      }),
    ],
    [
      'deviceN image',
      (pdf) => ({
        content: 'q 100 0 0 100 0 0 cm /I Do Q',
        resources: `/XObject<</I ${image(both(pdf), 8, Uint8Array.from({ length: 128 }, (_, at) => (at % 2 ? 51 : 204)))(pdf)}>>`,
      }),
    ],
    [
      'deviceN',
      (pdf) => ({ content: `/B cs 0.8 0.2 scn ${FILL}`, resources: `/ColorSpace<</B ${both(pdf)}>>` }),
    ],
    [
      'axial',
      () => ({
        content: '/S sh',
        resources: `/Shading<</S<</ShadingType 2/ColorSpace ${ORANGE}/Coords[0 0 100 0]/Function ${ramp}>>>>`,
      }),
    ],
    [
      'axial of two',
      (pdf) => ({
        content: '/S sh',
        resources: `/Shading<</S<</ShadingType 2/ColorSpace ${both(pdf)}/Coords[0 0 100 0]/Domain[0 2]/Function[<</FunctionType 2/Domain[0 2]/C0[0]/C1[0.5]/N 1>> <</FunctionType 2/Domain[0 2]/C0[1]/C1[0.5]/N 1>>]>>>>`,
      }),
    ],
    [
      'shading pattern',
      () => ({
        content: `/Pattern cs /P scn ${FILL}`,
        resources: `/Pattern<</P<</PatternType 2/Shading<</ShadingType 3/ColorSpace ${ORANGE}/Coords[50 50 0 50 50 100]/Extend[true true]/Function ${ramp}>>>>>>`,
      }),
    ],
    [
      'coloured tiles in a form',
      (pdf) => {
        const tiles = pdf.stream(
          `/Type/Pattern/PatternType 1/PaintType 1/TilingType 1/BBox[0 0 10 10]/XStep 10/YStep 10/Resources<</ColorSpace<</O ${ORANGE}>>>>`,
          '/O cs 0.7 scn 0 0 10 10 re f',
        );
        const form = pdf.stream(
          `/Type/XObject/Subtype/Form/BBox[0 0 100 100]/Resources<</Pattern<</P ${tiles}>>>>`,
          `/Pattern cs /P scn ${FILL}`,
        );
        return { content: '/F Do', resources: `/XObject<</F ${form}>>` };
      },
    ],
    [
      'uncoloured tiles',
      (pdf) => {
        const tiles = pdf.stream(
          '/Type/Pattern/PatternType 1/PaintType 2/TilingType 1/BBox[0 0 10 10]/XStep 10/YStep 10/Resources<<>>',
          '0 0 10 10 re f',
        );
        return {
          content: `/P cs 0.6 /T scn ${FILL}`,
          resources: `/ColorSpace<</P[/Pattern ${ORANGE}]>>/Pattern<</T ${tiles}>>`,
        };
      },
    ],
    [
      'form goes on',
      (pdf) => {
        const form = pdf.stream('/Type/XObject/Subtype/Form/BBox[0 0 100 100]', `0.3 scn ${FILL}`);
        return { content: '/O cs /F Do', resources: `/ColorSpace<</O ${ORANGE}>>/XObject<</F ${form}>>` };
      },
    ],
    [
      'process over spot',
      () => ({
        content: `/O cs ${FILL} /G gs 1 0 0 0 k ${FILL}`,
        resources: `/ColorSpace<</O ${ORANGE}>>/ExtGState<</G<</OP true/op true/OPM 0>>>>`,
      }),
    ],
    [
      'form without resources',
      (pdf) => {
        const form = pdf.stream(
          '/Type/XObject/Subtype/Form/BBox[0 0 100 100]',
          `/G gs /O cs 1 scn ${FILL} 1 0 0 0 k ${FILL} /B cs 1 scn ${FILL}`,
        );
        return {
          content: `0 0 0 0.2 k ${FILL} /F Do`,
          resources: `/ColorSpace<</O ${ORANGE}/B ${BLUE}>>/ExtGState<</G<</OP true/OPM 1>>>>/XObject<</F ${form}>>`,
        };
      },
    ],
    [
      'cut and colour',
      () => ({
        content: `/O cs 1 1 scn ${FILL}`,
        resources: `/ColorSpace<</O[/DeviceN[/Orange/CutContour]/DeviceCMYK<</FunctionType 4/Domain[0 1 0 1]/Range[0 1 0 1 0 1 0 1]>>]>>`,
      }),
    ],
    [
      'lab',
      () => ({
        content: `/O cs 1 scn ${FILL}`,
        resources: `/ColorSpace<</O[/Separation/PANTONE#20Orange#20021#20C[/Lab<</WhitePoint[0.9642 1 0.8249]/Range[-128 127 -128 127]>>]<</FunctionType 2/Domain[0 1]/C0[100 0 0]/C1[65 60 80]/N 1>>]>>`,
      }),
    ],
  ];
  for (const [name, make] of cases) {
    rmSync(output, { force: true });
    const pdf = new SmallPdf();
    pdf.page({ ...make(pdf), size: SQUARE });
    const answer = await convert(pdf);
    if (process.env['KEEP']) writeFileSync(`${process.env['KEEP']}/${name}.in.pdf`, pdf.bytes());
    const { status, code, converted, skipped, images, shadings, warnings } = answer!;
    if (process.env['KEEP'] && status === 'created') copyFileSync(output, `${process.env['KEEP']}/${name}.out.pdf`);
    console.log(
      name,
      status,
      code ?? '',
      JSON.stringify({ converted, skipped, images, shadings, warnings }),
      inks(input).join(),
      status === 'created' ? inks().join() : '',
      status === 'created'
        ? withPdf(output, (pdf) => /Separation|DeviceN/.test(pdf.findPage(0).get('Resources').toString()))
        : '',
    );
  }
  expect(readdirSync(folder)).toContain('input.pdf');
});
