import { mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, it } from 'vitest';
import { runtime } from '../../node/runtime.ts';
import type { EngineBridge } from '../../service/engine/runEngine.ts';
import type { EngineMessage } from '../../shared/engineCommands.ts';
import { createMemoryShell } from '../memoryShell.ts';
import { sheetAnswers } from './sheets.ts';

/** The engine writes the sheet after a moment, or answers what the test says. */
let answer: EngineMessage = { ok: true };
/** What lay in the output folder when it began. */
let foundByEngine: string[] | undefined;
const engine: EngineBridge = {
  getDaemon: () => null,
  spawnPython: ({ payload, onMessage }) => ({
    promise: new Promise((resolve) => {
      setTimeout(() => {
        const { output_path } = payload as unknown as { output_path: string };
        foundByEngine ??= readdirSync(dirname(output_path));
        if (answer.ok) writeFileSync(output_path, JSON.stringify(payload));
        onMessage?.(answer);
        resolve(0);
      }, 5);
    }),
  }),
};
const { ask, shell, services } = await createMemoryShell(engine);
shell.desk.answer(sheetAnswers(shell));

const order = { items: [{}, {}], sheetW: 320, sheetH: 450 };

it('numbers the sheets of a folder on, each run with a number of its own', async () => {
  const outputDir = mkdtempSync(join(runtime().userDataDir, 'sheets-'));
  for (const name of ['0001.pdf', '0007.pdf', 'notes.pdf', '9.PDF']) writeFileSync(join(outputDir, name), '');
  const runs = await Promise.all([1, 2, 3].map(() => ask('sheet:createNestPdf', { ...order, outputDir })));
  expect(foundByEngine).toHaveLength(4); // No empty sheet that could be printed.
  expect(runs.map((run) => (run as { output: string }).output).sort()).toEqual(
    ['0008.pdf', '0009.pdf', '0010.pdf'].map((name) => join(outputDir, name)),
  );
  expect(runs[0]).toMatchObject({ ok: true, count: 2 });
});

it('gives the number back when the sheet fails', async () => {
  const outputDir = join(runtime().userDataDir, 'new', 'folder');
  answer = { ok: false, error: 'No space left' };
  expect(await ask('sheet:createNestPdf', { ...order, outputDir })).toEqual({ ok: false, error: 'No space left' });
  expect(readdirSync(outputDir)).toEqual([]);
  answer = { ok: true, count: 5 };
  expect(await ask('sheet:createNestPdf', { ...order, outputDir })).toEqual({
    ok: true,
    output: join(outputDir, '0001.pdf'),
    count: 5,
  });
});

it.each([
  ['as the user has set it', { kissCutEnabled: true }, {}, true],
  ['without a kiss cut', {}, {}, false],
  ['as they came, where they are finished', {}, { isFinished: true }, true],
])('cuts a sheet of stickers %s', async (_, record, stickers, include_kiss) => {
  const saved = { ...record, dieCutSpotName: 'Die' };
  services.settings = { loadSettings: async () => saved } as never;
  const outputDir = mkdtempSync(join(runtime().userDataDir, 'stickers-'));
  answer = { ok: true };
  const sheet = { ...order, ...stickers, outputDir, outputProfile: 'stickerSheet' };
  const { output } = (await ask('sheet:createNestPdf', sheet)) as { output: string };
  const { output_profile, production } = JSON.parse(readFileSync(output, 'utf8'));
  expect(output_profile).toBeNull();
  expect(production).toMatchObject({ die_name: 'Die', include_kiss, title: 'Moxtrel sticker (sheet)' });
  expect(production).not.toHaveProperty('output_profile');
});

it('places boxes, and answers all of them as unplaced when it cannot', async () => {
  const boxes = [{ id: '1', w: 50, h: 50 }];
  expect(await ask('sheet:nestBoxes', { boxes, sheetW: 100, sheetH: 100 })).toMatchObject({
    pages: [[{ id: '1' }]],
    stats: { placedCount: 1 },
  });
  expect(await ask('sheet:nestBoxes', { boxes: [null], sheetW: 100, sheetH: 100 })).toEqual({
    pages: [],
    unplaced: [null],
    stats: { totalBoxes: 1, placedCount: 0, unplacedCount: 1, pageCount: 0, fillRates: [] },
  });
});
