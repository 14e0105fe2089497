/*
 * Checks how spot inks and the colours of Type 3 letters become process colours, using tiny PDFs.
 * A test writes `input`, `convert` runs the command, and the result is judged by its answer, by
 * the colour in the middle of a page (`printed`) or by the operators left in the content
 * (`contentOf`). The paths are shared and renewed before each test; one test points `input` at
 * another file before it converts. The first group turns on `spot`, the second `type3_rgb`.
 */
import { createHash } from 'node:crypto';
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import sharp from 'sharp';
import { beforeEach, describe, expect, onTestFinished, test } from 'vitest';
import type { Type3RgbOptions } from '../../app/shared/intake/spot2cmykCommand.ts';
import * as mupdf from '../pdf/mupdf.ts';
import { withPdf } from '../pdf/openPdf.ts';
import { A5, SmallPdf } from '../testing/SmallPdf.ts';
import { sampleProfile } from '../testing/sampleProfile.ts';
import { run } from './intake_spot2cmyk.ts';
import { run as mendStructure } from './intake_structfix.ts';

let folder: string;
let input: string;
let output: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'colours-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  input = join(folder, 'input.pdf');
  output = join(folder, 'output.pdf');
});

/**
 * The two halves of the command are chosen separately: inks by `spot`, letters by `type3_rgb`.
 */
const convert = (wanted: { spot: boolean; type3_rgb?: Type3RgbOptions }) =>
  run({ type: 'intake_spot2cmyk', input, output, deadline_s: 60, ...wanted }, () => undefined);

/**
 * Adds a last page and saves. At 100 × 100 points and one pixel per point, the middle that
 * `printed` samples is pixel 50, 50.
 */
function write(pdf: SmallPdf, page: { content: string; resources: string }): void {
  writeFileSync(input, pdf.page({ size: [100, 100], ...page }).bytes());
}

/**
 * Reads the first page and folds white space, so that tests can match operators however the lines
 * are broken.
 */
const contentOf = (path: string) =>
  withPdf(path, (pdf) => pdf.findPage(0).get('Contents').readStream().asString().replace(/\s+/g, ' ').trim());

describe('spot colours', () => {
  // Exponent 1 makes the mix grow evenly with the tint: 0.4 of `0 0.5 1 0` is `0 0.2 0.4 0`, which
  // `printed` gives as `0 20 40 0`.
  const tint = (mix: string) => `<</FunctionType 2/Domain[0 1]/C0[0 0 0 0]/C1[${mix}]/N 1>>`;
  const ink = (name: string, mix = '0 0.5 1 0') => `[/Separation/${name}/DeviceCMYK${tint(mix)}]`;
  const ORANGE = ink('Orange');
  const LAB = '[/Lab<</WhitePoint[0.9642 1 0.8249]/Range[-128 127 -128 127]>>]';
  // Covers the whole page, hence also the point that is sampled. The space at the end lets further
  // operators follow directly.
  const FILL = '0 0 100 100 re f ';

  /** Two inks, of which the one is printed as cyan and the other as magenta. */
  const pair = (pdf: SmallPdf, names = '/Sky/Rose') => {
    // The rule gets both tints on its stack and pushes two zeros after them. Tints 0.8 and 0.2
    // thus become 0.8 0.2 0 0, with no yellow and no black.
    const rule = pdf.stream('/FunctionType 4/Domain[0 1 0 1]/Range[0 1 0 1 0 1 0 1]', '{0 0}');
    return `[/DeviceN[${names}]/DeviceCMYK ${rule}]`;
  };
  const picture = (pdf: SmallPdf, space: string, entries: string, data: Uint8Array) => {
    // An image fills a unit square, so the matrix of 100 stretches its 8 × 8 pixels over the page.
    // `entries` must bring the bit depth.
    const image = pdf.stream(`/Type/XObject/Subtype/Image/Width 8/Height 8/ColorSpace ${space}${entries}`, data);
    return { content: 'q 100 0 0 100 0 0 cm /I Do Q', resources: `/XObject<</I ${image}>>` };
  };
  // The domain runs from 0 to 2 across the page, so the middle has the value 1.
  const gradient = (space: string, rule: string) =>
    `<</ShadingType 2/ColorSpace ${space}/Coords[0 0 100 0]/Domain[0 2]/Function ${rule}>>`;
  // At 1, in the middle of the page, the ramp has gone its full way from `from` to `to`. With 0
  // and 1 the ink is full there already, and what goes beyond 1 in the right half is clipped.
  const ramp = (from: number, to: number) => `<</FunctionType 2/Domain[0 2]/C0[${from}]/C1[${to}]/N 1>>`;

  /** In per cent, in the middle of the page. */
  const printed = (index = 0) =>
    withPdf(output, (pdf) => {
      const page = pdf.loadPage(index).toPixmap(mupdf.Matrix.identity, mupdf.ColorSpace.DeviceCMYK);
      // 50 rows down and 50 pixels in, at four bytes per pixel, one for each process colour.
      const at = 50 * page.getStride() + 50 * 4;
      // 255 is full ink, so a byte of 102 gives 40 per cent.
      return Array.from(page.getPixels().subarray(at, at + 4), (byte) => Math.round(byte / 2.55)).join(' ');
    });

  // `expected` lists cyan, magenta, yellow and black. The full tint needs no `scn`, because
  // choosing a separation space with `cs` sets its tint to 1. In the pictures, byte 102 of 255 is
  // a tint of 0.4; zero bits under `Decode[1 0]` mean full ink; entry 1 of the table is hex 80, or
  // 128 of 255, about half; and the bytes 204 and 51 take turns as the tints 0.8 and 0.2 of two
  // inks.
  test.each<[where: string, expected: string, make: (pdf: SmallPdf) => { content: string; resources: string }]>([
    ['a tint', '0 20 40 0', () => ({ content: `/O cs 0.4 scn ${FILL}`, resources: `/ColorSpace<</O ${ORANGE}>>` })],
    [
      'a full tint, unsaid',
      '0 50 100 0',
      () => ({ content: `/O cs ${FILL}`, resources: `/ColorSpace<</O ${ORANGE}>>` }),
    ],
    [
      'an ink defined by its look',
      '0 74 99 0',
      () => ({
        content: `/O cs 1 scn ${FILL}`,
        resources: `/ColorSpace<</O[/Separation/Orange ${LAB}<</FunctionType 2/Domain[0 1]/C0[100 0 0]/C1[65 60 80]/N 1>>]>>`,
      }),
    ],
    [
      'a mixture of inks',
      '80 20 0 0',
      (pdf) => ({ content: `/P cs 0.8 0.2 scn ${FILL}`, resources: `/ColorSpace<</P ${pair(pdf)}>>` }),
    ],
    ['a picture', '0 20 40 0', (pdf) => picture(pdf, ORANGE, '/BitsPerComponent 8', new Uint8Array(64).fill(102))],
    [
      'a reversed bitmap',
      '0 50 100 0',
      (pdf) => picture(pdf, ORANGE, '/BitsPerComponent 1/Decode[1 0]', new Uint8Array(8)),
    ],
    [
      'a picture with a table',
      '0 25 50 0',
      (pdf) => picture(pdf, `[/Indexed ${ORANGE} 1<0080>]`, '/BitsPerComponent 8', new Uint8Array(64).fill(1)),
    ],
    [
      'a picture of two inks',
      '80 20 0 0',
      (pdf) =>
        picture(
          pdf,
          pair(pdf),
          '/BitsPerComponent 8',
          Uint8Array.from({ length: 128 }, (_, at) => (at % 2 ? 51 : 204)),
        ),
    ],
    [
      'a gradient that soon is full',
      '0 50 100 0',
      () => ({ content: '/S sh', resources: `/Shading<</S ${gradient(ORANGE, ramp(0, 1))}>>` }),
    ],
    [
      'a gradient from ink to ink as a pattern',
      '40 60 0 0',
      (pdf) => ({
        content: `/Pattern cs /G scn ${FILL}`,
        resources: `/Pattern<</G<</PatternType 2/Shading ${gradient(pair(pdf), `[${ramp(0, 0.4)}${ramp(1, 0.6)}]`)}>>>>`,
      }),
    ],
    [
      'tiles within a form',
      '0 35 70 0',
      (pdf) => {
        // The ink is named just in the resources of the tiles, two levels below the page, so the
        // search has to go through the form into its pattern. Tiles of 9 points at steps of 9
        // leave no gaps, and the tint 0.7 gives 35 and 70.
        const tiles = pdf.stream(
          `/PatternType 1/PaintType 1/TilingType 1/BBox[0 0 9 9]/XStep 9/YStep 9/Resources<</ColorSpace<</O ${ORANGE}>>>>`,
          `/O cs 0.7 scn ${FILL}`,
        );
        const form = pdf.stream(
          `/Subtype/Form/BBox[0 0 100 100]/Resources<</Pattern<</T ${tiles}>>>>`,
          `/Pattern cs /T scn ${FILL}`,
        );
        return { content: '/F Do', resources: `/XObject<</F ${form}>>` };
      },
    ],
    [
      'tiles that get their colour from the page',
      '0 30 60 0',
      (pdf) => {
        // Paint type 2 means that the tiles have no colour of their own. The page hands it over
        // with the pattern's name in `0.6 /T scn`, so the page's operator must change and not the
        // tiles.
        const tiles = pdf.stream(
          '/PatternType 1/PaintType 2/TilingType 1/BBox[0 0 9 9]/XStep 9/YStep 9/Resources<<>>',
          FILL,
        );
        const resources = `/ColorSpace<</O[/Pattern ${ORANGE}]>>/Pattern<</T ${tiles}>>`;
        return { content: `/O cs 0.6 /T scn ${FILL}`, resources };
      },
    ],
    [
      'a form that goes on in the ink of the page',
      '0 15 30 0',
      (pdf) => {
        // The form sets a tint without choosing a colour space: it relies on `/O cs` having been
        // set by the page before `Do`. Its operator can be translated only with that state known.
        const form = pdf.stream('/Subtype/Form/BBox[0 0 100 100]', `0.3 scn ${FILL}`);
        return { content: '/O cs /F Do', resources: `/ColorSpace<</O ${ORANGE}>>/XObject<</F ${form}>>` };
      },
    ],
    [
      'an ink behind a mask in that ink',
      '0 50 100 0',
      (pdf) => {
        const entries = `/Subtype/Form/BBox[0 0 100 100]/Group<</S/Transparency/CS/DeviceGray>>`;
        // Tint 0 is bare paper, which is white and therefore full luminosity, so the mask lets the
        // ink through entirely. Were the mask's tint turned into something dark, the ink behind it
        // would vanish.
        const mask = pdf.stream(`${entries}/Resources<</ColorSpace<</O ${ORANGE}>>>>`, `/O cs 0 scn ${FILL}`);
        const resources = `/ColorSpace<</O ${ORANGE}>>/ExtGState<</M<</SMask<</S/Luminosity/G ${mask}>>>>>>`;
        return { content: `/M gs /O cs 1 scn ${FILL}`, resources };
      },
    ],
    [
      'an ink that overprints',
      '100 50 100 0',
      () => ({
        content: `1 0 0 0 k ${FILL}/G gs /O cs 1 scn ${FILL}`,
        resources: `/ColorSpace<</O ${ORANGE}>>/ExtGState<</G<</OP true/BM/Normal>>>>`,
      }),
    ],
    [
      'an ink below one that overprints',
      '100 50 100 0',
      () => ({
        content: `/O cs 1 scn ${FILL}/G gs 1 0 0 0 k ${FILL}`,
        resources: `/ColorSpace<</O ${ORANGE}>>/ExtGState<</G<</OP true>>>>`,
      }),
    ],
    [
      'what covers an ink after one that overprinted',
      '0 0 0 20',
      () => ({
        content: `/G gs /O cs 1 scn ${FILL}/N gs 0 0 0 0.2 k ${FILL}`,
        resources: `/ColorSpace<</O ${ORANGE}>>/ExtGState<</G<</OP true>>/N<</OP false>>>>`,
      }),
    ],
  ])('%s is printed in process colours', async (_, expected, make) => {
    const pdf = new SmallPdf();
    write(pdf, make(pdf));
    expect(await convert({ spot: true })).toMatchObject({ status: 'created', skipped: [], excluded: [] });
    // With overprint, the cyan of `1 0 0 0 k` has to survive together with the ink's magenta and
    // yellow: `100 50 100 0`, whichever of them lies on top. In the last row `/N gs` switches
    // overprint off again, so the gray covers the ink and nothing but `0 0 0 20` remains.
    expect(printed()).toBe(expected);
    // The right colour alone would not prove a conversion, as the old space could still be in use.
    expect(withPdf(output, (pdf) => pdf.findPage(0).get('Resources').toString())).not.toMatch(/Separation|DeviceN/);
  });

  test('a picture that overprints does so wherever it is drawn', async () => {
    const pdf = new SmallPdf();
    const { content, resources } = picture(pdf, ORANGE, '/BitsPerComponent 8', new Uint8Array(64).fill(255));
    const drawing = {
      content: `1 0 0 0 k ${FILL}/G gs ${content}`,
      resources: `${resources}/ExtGState<</G<</OP true>>>>`,
    };
    // This adds the first page and `write` below a second with the same drawing, so that both
    // share one image object. That is why one image is counted, but two uses.
    pdf.page({ size: [100, 100], ...drawing });
    write(pdf, drawing);
    expect(await convert({ spot: true })).toMatchObject({ status: 'created', images: 1, converted: [{ uses: 2 }] });
    expect([printed(0), printed(1)]).toEqual(['100 50 100 0', '100 50 100 0']);
  });

  test('a JPEG in one ink stays a picture of one channel', async () => {
    // `#666` is byte 102, a tint of 0.4. The JPEG needs a single channel, as its colour space has
    // one ink.
    const gray = sharp({ create: { width: 8, height: 8, channels: 3, background: '#666' } }).grayscale();
    const pdf = new SmallPdf();
    write(pdf, picture(pdf, ORANGE, '/BitsPerComponent 8/Filter/DCTDecode', await gray.jpeg().toBuffer()));
    expect(await convert({ spot: true })).toMatchObject({ status: 'created', images: 1 });
    expect(printed()).toBe('0 20 40 0');
    // 8 × 8 pixels at one byte each; four channels would take 256 bytes.
    expect(withPdf(output, (pdf) => pdf.findPage(0).get('Resources', 'XObject', 'I').readStream().getLength())).toBe(
      64,
    );
  });

  test('inks for cutting, foil and white stay, whatever language and encoding their names have', async () => {
    const finishing = ['CutContour', 'Die Line', 'White', '칼선', '금박', 'ホワイト', '白'];
    // Some of these contain parts of finishing names, such as `Cut` in `Cute Pink` or the last
    // letter of 금박 in 호박, and must be converted all the same.
    const colors = ['Perfect Blue', 'Cute Pink', '호박', 'PANTONE 300 C', '紺'];
    // PDF names write special bytes as `#` and two hex digits, here from UTF-8: `Die Line` becomes
    // `Die#20Line`.
    const escaped = (name: string) =>
      name.replace(/[^a-z0-9]/gi, (char) => Buffer.from(char).toString('hex').replace(/../g, '#$&'));
    // The last two are 칼선 and 白 as older programs write them.
    const names = [...finishing, ...colors].map(escaped).concat('#C4#AE#BC#B1', '#94#92');
    // Every ink fills a strip of its own, one point wide, so all of them are really used.
    const content = names.map((_, at) => `/C${at} cs 1 scn ${at} 0 1 100 re f `).join('');
    write(new SmallPdf(), {
      content,
      resources: `/ColorSpace<<${names.map((name, at) => `/C${at} ${ink(name)}`).join('')}>>`,
    });
    const answer = await convert({ spot: true });
    // Exactly these seven: the two names in older encodings are recognised as ones already listed
    // and not reported twice.
    expect(answer?.excluded).toEqual(finishing);
    expect(answer?.converted.map(({ name }) => name)).toEqual(colors);
    // Number 12 is the first name in an older encoding, after seven finishing names and five
    // colours. Its operators stay as they were.
    expect(contentOf(output)).toContain('/C12 cs 1 scn');
  });

  test('an ink that is mixed with a cut line stays everywhere, and so does one without a rule', async () => {
    const pdf = new SmallPdf();
    const damaged = '[/Separation/Green/DeviceCMYK null]';
    // `M` mixes Orange with the cut line and cannot be converted without losing that line. Orange
    // therefore stays in `O` as well, where it stands alone; otherwise one ink would end up partly
    // as a plate and partly as process colours.
    const spaces = `/M ${pair(pdf, '/Orange/CutContour')}/O ${ORANGE}/G ${damaged}/B ${ink('Blue', '1 0.4 0 0')}`;
    write(pdf, {
      content: `/O cs ${FILL}/B cs ${FILL}/M cs ${FILL}/G cs ${FILL}`,
      resources: `/ColorSpace<<${spaces}>>`,
    });
    // The Korean reasons say that a colour is mixed with finishing colours, and that a colour
    // definition or picture cannot be read. Blue is still converted, so inks that must stay do not
    // hold up the others.
    expect(await convert({ spot: true })).toMatchObject({
      status: 'created',
      converted: [{ name: 'Blue', cmyk: [100, 40, 0, 0], uses: 1 }],
      skipped: [
        { name: 'Orange', reason: '후가공 색과 한데 섞여 있음' },
        { name: 'Green', reason: '색 정의나 그림을 읽을 수 없음' },
      ],
      excluded: ['CutContour'],
    });
    expect(contentOf(output)).toMatch(/^\/O cs .* 1 0.4 0 0 k .* \/M cs /);
  });

  test('a result that looks different is not written', async () => {
    const pdf = new SmallPdf();
    // One form, drawn in two inks: it can't name both colours.
    const form = pdf.stream('/Subtype/Form/BBox[0 0 50 100]', `0.5 scn ${FILL}`);
    // The left half would need `0 0.25 0.5 0 k` in the form and the right half `0.5 0.2 0 0 k`,
    // but both draw the same stream.
    write(pdf, {
      content: '/O cs /F Do 1 0 0 1 50 0 cm /B cs /F Do',
      resources: `/ColorSpace<</O ${ORANGE}/B ${ink('Blue', '1 0.4 0 0')}>>/XObject<</F ${form}>>`,
    });
    // `converted` is empty too, so the answer claims no conversion that is in no file.
    expect(await convert({ spot: true })).toMatchObject({ status: 'failed', code: 'render_mismatch', converted: [] });
    expect(existsSync(output)).toBe(false);
  });
});

describe('letters that are drawings', () => {
  /** In a font whose only letter is a square. The page may draw them within a form. */
  const writeLetters = (content: string, page?: string) => {
    const pdf = new SmallPdf();
    // `d1` declares a letter without colours of its own, so it takes the fill colour of the text.
    // At 40 points the square measures 800 × 0.001 × 40 = 32 points.
    const letter = pdf.stream('', '1000 0 0 0 800 800 d1 0 0 800 800 re f');
    const font =
      '<</Type/Font/Subtype/Type3/FontBBox[0 0 800 800]/FontMatrix[0.001 0 0 0.001 0 0]/FirstChar 97/LastChar 97' +
      `/Widths[1000]/Encoding<</Differences[97/a]>>/CharProcs<</a ${letter}>>/Resources<<>>>>`;
    const resources = `/Font<</F ${font}>>`;
    const form = pdf.stream(`/Subtype/Form/BBox[0 0 400 500]/Resources<<${resources}>>`, content);
    // With `page`, the letters stand in the form and the page has to draw it as `/Form`. Without
    // it, the text is the page's own content and nothing draws the form.
    const drawing = page ? { content: page, resources: `/XObject<</Form ${form}>>` } : { content, resources };
    writeFileSync(input, pdf.page({ ...drawing, size: A5 }).bytes());
  };
  // With no profile to go by, the command uses the method `approx`.
  const NO_PROFILE: Type3RgbOptions = { profile: null, srgb_path: null, profile_issue: 'none' };
  const TEXT = 'BT /F 40 Tf 20 20 Td (aa) Tj ET';

  test('they get process colours, and what else has their colour keeps it', async () => {
    // Red and black colour nothing but letters, whereas blue also fills two squares, one before
    // and one after its letters.
    writeLetters(`1 0 0 rg ${TEXT} 0 0 1 rg 0 100 50 50 re f ${TEXT} 0 200 50 50 re f 0 0 0 rg ${TEXT}`);
    const answer = await convert({ spot: false, type3_rgb: NO_PROFILE });
    expect(answer).toMatchObject({ status: 'created', spot_on: false, converted: [] });
    // Red and black are replaced where they are set. For blue, one process colour is inserted just
    // before the letters, and `0 0 1 rg` is set again after them, so that the second square stays
    // blue.
    const counts = { found: 3, fixed: 3, unfixed: 0, replaced: 2, inserted: 1, pages: [1] };
    expect(answer?.type3_rgb).toMatchObject({ status: 'applied', method: 'approx', ...counts });
    expect(contentOf(output)).toMatch(
      /^0 1 1 0 k BT .* 0 0 1 rg 0 100 50 50 re f BT .* k \(aa\) Tj 0 0 1 rg ET 0 200 50 50 re f 0 0 0 1 k BT /,
    );
  });

  test('they are found after they have become plain drawings', async () => {
    writeLetters(`1 0 0 rg ${TEXT}`);
    const outlined = join(folder, 'outlined.pdf');
    await mendStructure(
      { type: 'intake_structfix', input, output: outlined, fixes: ['type3_outline'], deadline_s: 60 },
      () => undefined,
    );
    // `convert` reads the shared variable, so this makes it take the outlined file. The next test
    // gets a new path anyway.
    input = outlined;
    const answer = await convert({ spot: false, type3_rgb: NO_PROFILE });
    // Two are found, as each `a` has become a drawing of its own. As text, one `Tj` with both
    // letters counted once.
    expect(answer?.type3_rgb).toMatchObject({
      status: 'applied',
      found: 2,
      fixed: 2,
      colors: [{ rgb: [1, 0, 0], uses: 2 }],
    });
    expect(contentOf(output)).not.toContain('rg');
  });

  test("the press's profile decides, if it is the one that was chosen", async () => {
    const path = join(folder, 'press.icc');
    writeFileSync(path, sampleProfile());
    const sha256 = createHash('sha256').update(readFileSync(path)).digest('hex');
    writeLetters(`0 0 1 rg ${TEXT}`);
    // Writes to the same `output` each time; the comparison below uses the answers, not the files.
    const convertWith = async (sha256: string) => {
      const profile = { path, sha256, description: 'Sample Press' };
      return (await convert({ spot: false, type3_rgb: { profile, srgb_path: null } }))?.type3_rgb;
    };
    const exact = await convertWith(sha256);
    // This digest is not that of the file, so the profile is not applied. The answer falls back to
    // `approx` but still names the profile that was selected.
    const changed = await convertWith('0'.repeat(64));
    expect(exact).toMatchObject({ status: 'applied', method: 'icc', profile: 'Sample Press' });
    expect(changed).toMatchObject({
      method: 'approx',
      profile_issue: 'sha_mismatch',
      profile_selected: 'Sample Press',
    });
    // The same blue must give different values, or the profile would have had no effect.
    expect(exact?.colors[0]?.cmyk).not.toEqual(changed?.colors[0]?.cmyk);
  });

  test('in a form they can be changed where all pages draw it in one colour', async () => {
    // The form is drawn twice, both times in red, so its letters have one known colour. The square
    // after them in the form takes the page's red as well and has to keep it, which is why a
    // colour is inserted rather than replaced.
    writeLetters(`${TEXT} 0 200 50 50 re f`, '1 0 0 rg /Form Do 0 0 1 rg 0 0 9 9 re f 1 0 0 rg /Form Do');
    const oneColor = await convert({ spot: false, type3_rgb: NO_PROFILE });
    expect(oneColor).toMatchObject({ status: 'created', type3_rgb: { found: 1, fixed: 1, unfixed: 0, inserted: 1 } });
    // The first run left a file here, which would spoil the check that the second writes none.
    rmSync(output);
    // Now the same letters are red once and blue once, and a process colour written into the form
    // could match just one of them.
    writeLetters(TEXT, '1 0 0 rg /Form Do 0 0 1 rg /Form Do');
    const twoColors = await convert({ spot: false, type3_rgb: NO_PROFILE });
    expect(twoColors).toMatchObject({
      status: 'none',
      type3_rgb: { status: 'none', code: 'unfixable', found: 1, unfixed: 1 },
    });
    expect(existsSync(output)).toBe(false);
  });
});
