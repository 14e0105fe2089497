import { execFile, execFileSync } from 'node:child_process';
import { closeSync, existsSync, mkdirSync, mkdtempSync, openSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { promisify } from 'node:util';
import { afterAll, expect, test } from 'vitest';
import { type EngineMessage, type EnginePayload, readReply } from '../../app/shared/engineCommands.ts';
import { makePdf } from '../testing/makePdf.ts';
import { nestedForms } from '../testing/nestedForms.ts';

const engine = resolve(import.meta.dirname, '../../dist/resources/python/engine.js');
const work = mkdtempSync(join(tmpdir(), 'parts-'));
afterAll(() => rmSync(work, { recursive: true }));

const drawing = (id: string, ending = '') => join(work, 'queued', id, 'derived/svg', `${id}${ending}.svg`);

function addJob(id: string, ticket: object, content?: string): void {
  const folder = join(work, 'queued', id);
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, 'ticket.json'), JSON.stringify(ticket));
  if (content !== undefined) makePdf(join(folder, 'original.pdf'), { size: [200, 100], content });
}

async function run(payload: EnginePayload) {
  const { stdout } = await promisify(execFile)(process.execPath, [
    engine,
    'convert',
    '--json',
    JSON.stringify(payload),
  ]);
  return stdout
    .split('\n')
    .map(readReply)
    .filter((message) => message !== null && !message._done) as EngineMessage[];
}

const cutLines: EnginePayload = {
  type: 'pdf_to_svg',
  hotfolder_dir: work,
  ratio: 0.1,
  layer: '칼선',
  fallback_image_area: true,
};
const outlines: EnginePayload = {
  type: 'simplify_path',
  hotfolder: work,
  bezier_samples: 20,
  line_epsilon: 0.1,
  offset_px: 0.07,
  offset_k: 0.7,
  offset_adaptive: true,
};

test('prepares the queued parts that need it, each once, whatever is wrong with others', async () => {
  const pdf = { source_type: 'pdf' };
  addJob('good', pdf, '50 20 100 50 re f');
  addJob('empty', pdf, '');
  addJob('lost', pdf);
  addJob('damaged', pdf, '');
  writeFileSync(join(work, 'queued/damaged/original.pdf'), '%PDF-1.4');
  addJob('deep', pdf, '');
  writeFileSync(join(work, 'queued/deep/original.pdf'), nestedForms(40));
  addJob('image', { source_type: 'image' }, '0 0 9 9 re f');
  addJob('sheet', { ...pdf, origin: 'web', order: { nest_unit: 'sheet' } }, '0 0 9 9 re f');

  const messages = await run(cutLines);
  expect(messages.at(-1)).toEqual({ job_id: 'complete', ok: true });
  expect(Object.fromEntries(messages.slice(0, -1).map(({ job_id, ...rest }) => [job_id, rest]))).toEqual({
    good: { ok: true, cutline_source: 'image_area' },
    empty: { ok: false, error: 'ERR_NO_PATHS' },
    lost: { ok: false, error: 'ERR_PDF_NOT_FOUND' },
    damaged: { ok: false, error: 'ERR_PDF_INCOMPLETE' },
    deep: { ok: true, cutline_source: 'image_area' },
  });

  expect((await run(outlines)).toSorted((a, b) => (String(a.filename) < String(b.filename) ? -1 : 1))).toEqual([
    { filename: 'deep.svg', ok: true },
    { filename: 'good.svg', ok: true },
  ]);
  // Nesting looks for these attributes by their text.
  const outline = readFileSync(drawing('good', '_flattened'), 'utf8');
  expect(outline).toMatch(/<pdf width="200" height="100"\/>\s*<transform scale="0.1" translate="0,0"\/>/);
  const [, points = ''] = /points="([^"]+)"/.exec(outline) ?? [];
  const corners = points.split(' ').map((pair) => pair.split(',').map(Number) as [number, number]);
  const [xs, ys] = [corners.map(([x]) => x), corners.map(([, y]) => y)];
  const box = [Math.min(...xs), Math.min(...ys), Math.max(...xs), Math.max(...ys)];
  expect(box).toEqual([4.93, 2.93, 15.07, 8.07].map((edge) => expect.closeTo(edge, 1)));
  const [, area] = /<pathAreas total_svg_units2="([\d.]+)"/.exec(outline) ?? [];
  expect(Number(area)).toBeCloseTo(10.14 * 5.14, 0);

  rmSync(drawing('good'));
  await run(cutLines);
  expect(existsSync(drawing('good'))).toBe(false);
});

// Windows has no file that opens only when somebody writes.
test.skipIf(process.platform === 'win32')('no part waits for a slow one, neither beside it nor after it', async () => {
  rmSync(join(work, 'queued'), { recursive: true });
  const pdf = { source_type: 'pdf' };
  addJob('a slow one', pdf);
  const slow = join(work, 'queued/a slow one/original.pdf');
  execFileSync('mkfifo', [slow]); // Opening it takes until somebody would write.
  addJob('beside', pdf, '50 20 100 50 re f');

  const done = run(cutLines);
  // However busy the machine is: the slow one would take for ever, and is given up after two minutes.
  const isMade = (id: string) => expect.poll(() => existsSync(drawing(id)), { timeout: 50_000 }).toBe(true);
  await isMade('beside');
  addJob('after', pdf, '50 20 100 50 re f');
  await isMade('after');
  closeSync(openSync(slow, 'w'));
  const reported = (await done).map(({ job_id }) => job_id);
  expect(reported.at(-1)).toBe('complete');
  expect(reported.toSorted()).toEqual(['a slow one', 'after', 'beside', 'complete']);
});
