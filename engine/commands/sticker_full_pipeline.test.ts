import { execFile } from 'node:child_process';
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { promisify } from 'node:util';
import sharp from 'sharp';
import { afterAll, expect, test } from 'vitest';
import { type EngineMessage, type EnginePayload, readReply } from '../../app/shared/engineCommands.ts';
import { pointInPath } from '../../app/shared/geometry/path.ts';
import { pointToSegmentDistance } from '../../app/shared/geometry/polygon.ts';
import { defaultCutLineOption } from '../../app/shared/mediator/defaultOptions.ts';
import { perMM } from '../../app/shared/units.ts';
import { readCutLine, readOutline } from '../outline/svg.ts';
import { toRing } from '../pdf/curves.ts';

const resources = resolve(import.meta.dirname, '../../dist/resources');
const work = mkdtempSync(join(tmpdir(), 'stickers-'));
afterAll(() => rmSync(work, { recursive: true }));

async function run(payload: EnginePayload, environment: NodeJS.ProcessEnv = {}) {
  const { stdout } = await promisify(execFile)(
    process.execPath,
    [join(resources, 'python/engine.js'), 'convert', '--json', JSON.stringify(payload)],
    { env: { ...process.env, HOME: home, XDG_CACHE_HOME: '', ...environment } },
  );
  const messages = stdout.split('\n').map(readReply);
  return messages.filter((message) => message && !message._done) as EngineMessage[];
}

const home = join(work, 'home');
const fileOf = (id: string, name: string) => join(work, 'queued', id, name);

function addJob(id: string, extension: string, picture: Buffer): void {
  mkdirSync(join(work, 'queued', id), { recursive: true });
  writeFileSync(fileOf(id, `original.${extension}`), picture);
}

const draw = (shapes: string, background = '') =>
  sharp(Buffer.from(`<svg xmlns="http://www.w3.org/2000/svg" width="500" height="300">${background}${shapes}</svg>`));

/** Of the picture without its background, at a place. */
async function opacityOf(id: string): Promise<(x: number, y: number) => number> {
  const { data, info } = await sharp(fileOf(id, 'derived/rembg/original_rembg.png'))
    .raw()
    .toBuffer({ resolveWithObject: true });
  return (x, y) => data[(y * info.width + x) * 4 + 3]!;
}

const ground = '<rect width="500" height="300" fill="#d8e8f8"/>';

test('pictures become stickers: one closed line around all pieces, as far from them as asked', async () => {
  const discs = [
    { x: 100, y: 150, radius: 50 },
    { x: 400, y: 150, radius: 50 },
  ];
  const shapes = discs.map(({ x, y, radius }) => `<circle cx="${x}" cy="${y}" r="${radius}" fill="#804020"/>`).join('');
  addJob('pieces', 'png', await draw(shapes).png().toBuffer());
  const photo = await draw(shapes, ground).jpeg().toBuffer();
  addJob('photo', 'jpg', photo);
  addJob('half', 'jpg', photo.subarray(0, photo.length / 2));

  const cutline_option = { ...defaultCutLineOption(), spot_color_name: 'Die', target_size_mm: 40, dpi: 300 };
  const messages = await run({
    type: 'sticker_full_pipeline',
    hotfolder: work,
    jobs: ['half', 'pieces', 'photo'].map((job_id) => ({ job_id })),
    model: 'u2netp',
    cutline_option,
    kiss_cut_option: {
      enabled: true,
      offset_mm: 2,
      width_pt: 0.3,
      spot_color_name: null,
      spot_color_cmyk: [0, 100, 0, 0],
      layer_name: 'PerfCutContour',
    },
    sRGBPath: join(resources, 'assets/profiles/sRGB2014.icc'),
    skip_rembg_alpha_percent: 10,
    color_gate_thresh: 20,
    color_gate_high: 128,
  });
  // The library of the model gathers there what it wants to tell its maker.
  expect(existsSync(home)).toBe(false);
  const done = (job_id: string) => [
    { job_id, phase: 'rembg', ok: true },
    { job_id, phase: 'cutline', ok: true, pdf_size_mm: [expect.closeTo(46, 0), expect.closeTo(16, 0)] },
  ];
  expect(messages).toEqual([
    { job_id: 'half', phase: 'rembg', ok: false, error: expect.any(String), error_type: 'image_error' },
    ...done('pieces').map((message) => expect.objectContaining(message)),
    ...done('photo').map((message) => expect.objectContaining(message)),
  ]);
  expect(messages[2]).toMatchObject({ dpi_warning: '해상도 254dpi (권장 300dpi)' });

  const drawing = readCutLine(readFileSync(fileOf('pieces', 'derived/svg/pieces.svg'), 'utf8'));
  expect(drawing.curves).toHaveLength(1);
  expect(drawing.curves[0]!.pieces.length).toBeLessThan(40);
  const ring = toRing(drawing.curves[0]!, 20).map((value) => value / perMM);
  const corners = Array.from({ length: ring.length / 2 }, (_, at) => ({ x: ring[2 * at]!, y: ring[2 * at + 1]! }));
  for (const { x, y, radius } of discs) {
    // The picture is 400 pixels wide, and 3 mm lie around it.
    const middle = { x: (x - 50) / 10 + 3, y: (y - 100) / 10 + 3 };
    expect(pointInPath(middle.x, middle.y, ring)).toBe(1);
    const distances = corners.map((corner, at) => pointToSegmentDistance(middle, corner, corners.at(at - 1)!));
    expect(Math.abs(Math.min(...distances) - radius / 10 - 3)).toBeLessThan(0.15);
  }
  expect(readOutline(readFileSync(fileOf('pieces', 'derived/svg/pieces_flattened.svg'), 'utf8')).cutLineNames).toEqual([
    'Die',
    'CutContour',
    'PerfCutContour',
  ]);
  // Dropped again as a finished PDF, it is cut as before, whatever the settings call cut lines.
  const input = fileOf('pieces', 'original.pdf');
  const search = { ratio: 0.1, layer: '칼선', fallback_image_area: false };
  expect(await run({ type: 'pdf_to_svg', input, output: join(work, 'again.svg'), ...search })).toEqual([
    { ok: true, cutline_source: 'layer' },
  ]);

  const opacityAt = await opacityOf('photo');
  expect(opacityAt(100, 150)).toBeGreaterThan(250);
  expect(opacityAt(250, 150)).toBeLessThan(5);
});

test.each([
  [
    'can’t be loaded, as on many a new Windows',
    "throw new Error('The specified module could not be found.')",
    ['disc'],
  ],
  ['crashes, as with an older C++ runtime', "process.kill(process.pid, 'SIGKILL')", ['first disc', 'next disc']],
])('where the library of the model %s, the background goes', async (_, failure, ids) => {
  const disc = await draw('<circle cx="250" cy="150" r="100" fill="#804020"/>', ground).jpeg().toBuffer();
  for (const id of ids) addJob(id, 'jpg', disc);
  const failures = join(mkdtempSync(join(work, 'failures-')), 'log');
  const load = `import { appendFileSync } from 'node:fs';
    const load = process.dlopen;
    process.dlopen = (module, file, ...flags) => {
      if (!file.includes('onnxruntime')) return load.call(process, module, file, ...flags);
      appendFileSync(${JSON.stringify(failures)}, '!');
      ${failure};
    }`;
  const jobs = ids.map((job_id) => ({ job_id }));
  const rules = { skip_rembg_alpha_percent: 10, color_gate_thresh: 20, color_gate_high: 128 };
  const messages = await run(
    { type: 'remove_background_image_bulk', hotfolder: work, jobs, ...rules },
    { NODE_OPTIONS: `--import=data:text/javascript,${encodeURIComponent(load)}` },
  );
  expect(messages).toEqual(jobs.map((job) => ({ ...job, ok: true })));
  expect(readFileSync(failures, 'utf8')).toBe('!');
  for (const id of ids) {
    const opacityAt = await opacityOf(id);
    expect(opacityAt(250, 150)).toBeGreaterThan(250);
    expect(opacityAt(50, 50)).toBeLessThan(5);
  }
});
