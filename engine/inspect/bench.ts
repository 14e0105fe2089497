/*
 * Measures how fast the built engine inspects large documents and how much memory it takes. Each
 * benchmark writes a PDF into a folder of its own, has measureEngine inspect it, and hands back
 * one figure with its unit. The folder goes away at the end even when the run throws.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Inspection } from '../../app/shared/intake/inspectCommand.ts';
import { measureEngine } from '../testing/measureEngine.ts';
import { writeManyPages, writeScans } from '../testing/writeManyPages.ts';

export const benchmarks = [
  { name: 'inspection of 200 pages of text', run: () => inspect(writeText) },
  { name: 'inspection of 1,000 scanned pages of 350 MB', run: () => inspect(writeScans) },
  { name: 'memory for inspecting 1,000 scanned pages of 350 MB', run: () => inspect(writeScans, 'memory') },
];

/** What the built engine says that it took, without the start of its process. */
async function inspect(write: (path: string) => Promise<void> | void, figure: 'time' | 'memory' = 'time') {
  const folder = mkdtempSync(join(tmpdir(), 'bench-'));
  try {
    const input = join(folder, 'job.pdf');
    await write(input);
    const request = { type: 'intake_inspect', input, deadline_s: 110, deep_check_s: 20 } as const;
    const { answer, megabytes } = await measureEngine<Inspection>(request);
    // A verdict other than ok stops the benchmark, so a figure is given only for a document
    // without cautions or dangers.
    if (answer.verdict !== 'ok') throw new Error(JSON.stringify(answer.findings));
    return figure === 'time' ? { value: answer.info.elapsed_ms / 1000, unit: 's' } : { value: megabytes, unit: 'MB' };
  } finally {
    rmSync(folder, { recursive: true });
  }
}

const LETTERS = 'etaoinshrdlucmfwypvbgkjqxz';

function writeText(path: string): void {
  // The seed alone decides the word, so each run writes the same text. Seed 1 gives 2 + 1 = 3
  // letters, at places 3, 4 and 5: "oin".
  const word = (seed: number) =>
    Array.from({ length: 2 + (seed % 7) }, (_, at) => LETTERS[(seed * (at + 3)) % LETTERS.length]).join('');
  const line = (seed: number) => Array.from({ length: 12 }, (_, at) => word(seed * 31 + at * 17)).join(' ');
  writeManyPages(path, 200, (writer, page) => {
    const lines = Array.from({ length: 50 }, (_, at) => `[(${line(page * 50 + at)})-250(and)]TJ 0 -14 Td`);
    return { Contents: writer.addStream({}, `BT /F 10 Tf 50 790 Td\n${lines.join('\n')}\nET`) };
  });
}
