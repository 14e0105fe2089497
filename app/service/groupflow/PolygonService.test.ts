/*
 * Tests the conversion against a small Node script that plays the engine, and the remnant search
 * against small drawings. `ask` writes the script, points the shared `Config` at it and sends the
 * request; the script answers through `say`, whose lines carry the prefix PYMSG before their JSON.
 * As the configuration is a single instance, it is reset after each test.
 */
import { mkdtempSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, expect, test } from 'vitest';
import { runtime } from '../../node/runtime.ts';
import type { EnginePayload } from '../../shared/engineCommands.ts';
import { Config } from '../../shared/mediator/Config.ts';
import { ServiceMediator } from '../base/ServiceMediator.ts';
import { PolygonService } from './PolygonService.ts';

const service = new PolygonService({ serviceMediator: new ServiceMediator() });
const config = Config.instance;
afterEach(() => {
  config.pythonPath = config.cliPath = '';
});

/** A program of ours answers in the engine's place. */
function ask(code: string, order = { type: 'pdf_thumb' }) {
  config.pythonPath = process.execPath;
  // A fresh directory per call keeps scripts apart, and the ending cjs makes Node read them as
  // CommonJS.
  config.cliPath = join(mkdtempSync(join(runtime().userDataDir, 'engine-')), 'engine.cjs');
  writeFileSync(config.cliPath, `const say = (message) => console.log('PYMSG' + JSON.stringify(message)); ${code}`);
  return service.respondToSvgToPolygon(order as EnginePayload);
}

test('the first result of the engine is the answer', async () => {
  const order = { type: 'pdf_thumb', tolerance: 0.2 };
  // The script echoes the order it was given, which shows that the fixed tolerance reached it. The
  // progress message is passed over for its type, although its `ok` is false. Once the first
  // result has settled the promise, neither the second one nor exit code 1 can change the answer.
  const answer = ask(
    `const order = JSON.parse(process.argv.at(-1));
     say({ type: 'progress', ok: false });
     say({ type: 'polygon_result', ok: true, num_converted: order.num_samples, tolerance: order.tolerance });
     say({ type: 'polygon_result', ok: false });
     process.exitCode = 1;`,
    order,
  );
  expect(await answer).toMatchObject({ ok: true, num_converted: 50, tolerance: 0.5 });
  // The caller's own object is changed: its 0.2 has been overwritten.
  expect(order).toEqual({ type: 'pdf_thumb', tolerance: 0.5, num_samples: 50 });
});

// The message without a type is ignored, so that run ends well but without a result, and the
// general failure text is used. The exit code's message comes from the run itself and is passed
// on.
test.each([
  ['a result that says why', `say({ type: 'polygon_result', ok: false, error: 'No outline' })`, 'No outline'],
  ['a result that does not', `say({ type: 'polygon_result', ok: false })`, '폴리곤 변환 실패'],
  ['a run without a result', `say({ ok: true })`, '폴리곤 변환 실패'],
  ['a failed run', 'process.exit(3)', '[Polygon] exited with code 3'],
])('%s rejects the request', async (_name, code, message) => {
  await expect(ask(code)).rejects.toThrow(message);
});

const drawing = (groups: string) => `<svg viewBox="0 0 300 200">${groups}</svg>`;
/**
 * Rotating by 90 takes (x, y) to (-y, x). Moved by 150, the first polygon covers x from 0 to 150
 * over the full height. The second would cover the whole sheet, but its group has no translate and
 * must not count.
 */
const leftHalf = drawing(
  `<g transform="translate(150, 0) rotate(90)"><g><polygon points="0,0 200,0 200,150 0,150"/></g></g>
   <g transform="rotate(90)"><polygon points="0,0 0,-300 200,-300 200,0"/></g>`,
);

test('what a nested sheet leaves free is its largest region, less the margin', async () => {
  const remnant = await service.extractRemnant(leftHalf);
  // The free half is 150 by 200; a margin of 1 on every side leaves 148 by 198 = 29304.
  // Utilization counts the margin as used: (60000 - 29304) / 60000 = 51.16 %.
  expect(remnant?.json).toEqual({
    svgSize: { width: 300, height: 200 },
    margin: 1,
    totalArea: 60_000,
    remnantArea: 148 * 198,
    utilization: '51.16',
    polygonCount: 1,
    mainRemnantArea: '29304.00',
  });
  expect(remnant?.polygon).toHaveLength(4);
  expect(remnant?.polygon).toContainEqual({ x: 151, y: 199 });
  expect(remnant?.svg.split('\n')).toEqual([
    '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 300 200" width="300" height="200">',
    expect.stringMatching(
      /^<polygon id="remnant_main" points="\d+\.000,\d+\.000 .*" fill="none" stroke="blue" stroke-width="1" stroke-linejoin="round"\/>$/,
    ),
    '</svg>',
  ]);
  expect((await service.extractRemnant(leftHalf, 0))?.json.remnantArea).toBe(150 * 200);
  // A margin of 80 on both sides would use up the width of 150, so the region is expected back
  // without any margin.
  expect((await service.extractRemnant(leftHalf, 80))?.json.remnantArea).toBe(150 * 200);
});

// Text that is no drawing at all must also end in null and not in an error.
test.each([
  ['no sheet size', leftHalf.replace('viewBox', 'box')],
  ['no part that was moved', drawing('<g transform="rotate(90)"><polygon points="0,0 9,0 9,9"/></g>')],
  ['a covered sheet', drawing('<g transform="translate(0,0)"><polygon points="0,0 300,0 300,200 0,200"/></g>')],
  ['no drawing', 'nonsense <'],
])('%s: no remnant', async (_name, text) => {
  expect(await service.extractRemnant(text)).toBeNull();
});
