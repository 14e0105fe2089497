import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, it } from 'vitest';
import { runtime } from '../../node/runtime.ts';
import type { EngineBridge } from '../../service/engine/runEngine.ts';
import { SettingsService } from '../../service/settings/SettingsService.ts';
import type { EngineMessage } from '../../shared/engineCommands.ts';
import { createMemoryShell } from '../memoryShell.ts';
import { engineAnswers } from './engine.ts';

/** What the next engine run says, and how it ends. */
let messages: EngineMessage[] = [];
let failure: Error | null = null;
let daemonIsReady = false;
const runs: [by: string, payload: object][] = [];

function run(by: string, payload: object, tell: (message: EngineMessage) => void = () => {}) {
  runs.push([by, payload]);
  for (const message of messages) tell(message);
  return { promise: failure ? Promise.reject(failure) : Promise.resolve(0) };
}

const engine: EngineBridge = {
  getDaemon: () => ({ isReady: daemonIsReady, send: ({ payload, onMessage }) => run('daemon', payload, onMessage) }),
  spawnPython: ({ payload, onMessage, onStdout, onStderr }) => {
    onStdout?.('line 1');
    onStderr?.('warning');
    onStdout?.('line 2');
    return run('process', payload, onMessage);
  },
};
const { ask, services, shell, window } = await createMemoryShell(engine);
const settings = new SettingsService({ serviceMediator: shell.bus });
services.settings = settings;
shell.desk.answer(engineAnswers(shell));

let order: { pdfPath: string; outputPath: string };
beforeEach(() => {
  const job = mkdtempSync(join(runtime().userDataDir, 'job-'));
  order = { pdfPath: join(job, 'original.pdf'), outputPath: join(job, 'derived/preview.png') };
  [messages, failure, daemonIsReady] = [[], null, false];
  runs.length = 0;
});

it('draws a preview once and knows its size from then on', async () => {
  const ticket = join(order.pdfPath, '../ticket.json');
  writeFileSync(ticket, '{"original_name":"카드.pdf"}');
  messages = [{ ok: true, page_width_pt: 595.28, page_height_pt: 841.89 }];
  daemonIsReady = true;
  const answer = { ok: true, outputPath: order.outputPath, widthMm: 210, heightMm: 297 };
  expect(await ask('pdf:preview', order)).toEqual(answer);
  expect(runs).toEqual([
    ['daemon', { type: 'pdf_thumb', pdf_path: order.pdfPath, output_path: order.outputPath, width: 800 }],
  ]);
  expect(JSON.parse(readFileSync(ticket, 'utf8'))).toEqual({
    original_name: '카드.pdf',
    pdf_size: { widthMm: 210, heightMm: 297 },
  });

  writeFileSync(order.outputPath, '');
  expect(await ask('pdf:preview', order)).toEqual(answer);
  expect(runs).toHaveLength(1);
});

it.each<[string, EngineMessage[], Error | null, object]>([
  ['its last word decides', [{ ok: true }, { ok: false, error: 'broken' }], null, { ok: false, error: 'broken' }],
  ['a failure without a reason', [{ ok: false }], null, { ok: false, error: '[PdfPreview] unknown error' }],
  [
    'success stands, however the run ends',
    [{ ok: true }],
    new Error('exited'),
    { ok: true, widthMm: null, heightMm: null },
  ],
  ['a failure without a message', [], new Error('exited with code 3'), { ok: false, error: 'exited with code 3' }],
  ['an end without a message', [], null, { ok: false, error: 'The engine ended without an answer' }],
])('answers every run: %s', async (_case, said, ended, answer) => {
  [messages, failure] = [said, ended];
  expect(await ask('pdf:preview', order)).toMatchObject(answer);
  expect(runs[0]?.[0]).toBe('process');
});

it('passes the lines of a page’s own run on as they come', async () => {
  expect(await ask('nest:pdfToSvg', { jsonString: '{"type":"pdf_to_svg"}' })).toEqual({
    code: 0,
    stdout: 'line 1\nline 2',
  });
  expect(window.page.sent).toEqual([
    { channel: 'nest:pdfToSvg:stdout', payload: 'line 1' },
    { channel: 'nest:pdfToSvg:stderr', payload: 'warning' },
    { channel: 'nest:pdfToSvg:stdout', payload: 'line 2' },
  ]);
  await expect(ask('nest:pdfToSvg', { jsonString: '{' })).rejects.toThrow('JSON');
});

it('gives a sticker another die-cut size, by its record and the settings of both sticker products', async () => {
  const folderPath = join(order.pdfPath, '..');
  const ticket = join(folderPath, 'ticket.json');
  const size = { uuid: 'cat', folderPath, dieCutWidthMm: 60, dieCutHeightMm: 50 };
  writeFileSync(ticket, JSON.stringify({ cutlineOffset: 0, pdf_size: { widthMm: 40, heightMm: 30 } }));
  await settings.saveSettings('sticker_sheet_nesting_options', {
    spotColorEnabled: true,
    dieCutSpotName: 'Die',
    kissCutOffset: 0,
  });
  await settings.saveSettings('sticker_nesting_options', { maskOffset: 2, targetSizeMm: 90 });
  messages = [{ ok: true }];
  const outputPath = join(folderPath, 'resized.pdf');
  expect(await ask('sticker:resizeDieCut', size)).toEqual({ ok: true, outputPath });
  expect(runs[0]?.[1]).toMatchObject({
    hotfolder: join(folderPath, '../..'),
    output_pdf: outputPath,
    die_cut_option: { spot_color_name: 'Die', cutline_width_pt: expect.closeTo(0.283, 3) },
    kiss_cut_regen: { target_size_mm: 40, offset_mm: 0, mask_offset_mm: -2, kiss_cut_offset_mm: 0 },
    existing_die_cut: { spot_color_name: 'CutContour', layer_name: 'CutLine' },
  });
  const resized = { dieCutMode: 'rectangle', dieCutRectMm: { widthMm: 60, heightMm: 50 }, resizedPdf: 'resized.pdf' };
  expect(JSON.parse(readFileSync(ticket, 'utf8'))).toMatchObject({ cutlineOffset: 0, ...resized });

  writeFileSync(ticket, '{}');
  messages = [{ ok: false, error: 'No cut line' }];
  expect(await ask('sticker:resizeDieCut', size)).toEqual({ ok: false, error: 'No cut line' });
  expect(runs[1]?.[1]).toMatchObject({ kiss_cut_regen: { target_size_mm: 90, orig_width_mm: null, offset_mm: 3 } });
  expect(readFileSync(ticket, 'utf8')).toBe('{}');
  const tooSmall = { ...size, dieCutWidthMm: 0 };
  expect(await ask('sticker:resizeDieCut', tooSmall)).toEqual({ ok: false, error: 'invalid die-cut size' });
});
