/*
 * Measures how long the engine takes to impose a large scanned book, and how much memory. Each
 * benchmark writes the scans into a fresh temporary folder, sends one request through
 * measureEngine and takes a single figure from the result, so the two figures come from separate
 * runs. The folder is removed at the end, whether or not the run succeeded.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { toEnginePreset } from '../../app/shared/impose/enginePreset.ts';
import type { ImposeAnswer } from '../../app/shared/impose/imposeCommand.ts';
import { measureEngine } from '../testing/measureEngine.ts';
import { writeScans } from '../testing/writeManyPages.ts';

export const benchmarks = [
  { name: 'imposition of 1,000 scanned pages of 350 MB', run: () => impose('seconds') },
  { name: 'memory for imposing 1,000 scanned pages of 350 MB', run: () => impose('megabytes') },
];

/** The whole run of the built engine, its start included. */
async function impose(figure: 'seconds' | 'megabytes') {
  const folder = mkdtempSync(join(tmpdir(), 'bench-'));
  try {
    const input = join(folder, 'book.pdf');
    await writeScans(input);
    const measured = await measureEngine<ImposeAnswer>({
      type: 'impose',
      input,
      output: join(folder, 'sheets.pdf'),
      layout_path: join(folder, 'layout.json'),
      preset: toEnginePreset({ method: 'perfect', sheet: { w: 450, h: 320 }, numbers: { enabled: true } }),
      choices: {},
      font_path: resolve('dist/resources/assets/fonts/NotoSansKR-Regular.ttf'),
      file_label: 'book',
    });
    // The answer has no output when there are stops. Without this check, a run that wrote no
    // sheets would count as a fast one.
    if (!measured.answer.output) throw new Error(JSON.stringify(measured.answer.stops));
    return { value: measured[figure], unit: figure === 'seconds' ? 's' : 'MB' };
  } finally {
    rmSync(folder, { recursive: true });
  }
}
