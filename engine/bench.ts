/*
 * Times the built engine and its drawing and outline functions on PDFs made on the spot. A
 * benchmark gets a temporary folder, fills it through makePart, times the work and answers a
 * value, its unit and a ratio. The ratio is the time of the reference divided by the time
 * measured, so above 1 the measured way is the faster one.
 */
import { execFile } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { promisify } from 'node:util';
import type { EnginePayload } from '../app/shared/engineCommands.ts';
import { makeCutLine } from './outline/makeCutLine.ts';
import { makeOutline } from './outline/makeOutline.ts';
import { spotColor } from './pdf/color.ts';
import { PdfWriter } from './pdf/PdfWriter.ts';
import { drawThumbnail } from './pdf/thumbnail.ts';
import { measureEngine, measureNode } from './testing/measureEngine.ts';
import { nestParts, queueParts } from './testing/nestJob.ts';

export const benchmarks = [
  { name: 'processor time to measure one PDF, against Node.js alone', run: () => inFolder(start('extract_pdf_dims')) },
  { name: 'processor time to inspect one PDF, against Node.js alone', run: () => inFolder(start('intake_inspect')) },
  { name: 'thumbnails of 200 PDFs, against one after another', run: () => inFolder(drawThumbnails) },
  { name: 'cut line and outline of one part, against one without a cut line', run: () => inFolder(prepareParts) },
  { name: 'nested PDF of 200 turned copies of 20 PDFs, against 200 PDFs', run: () => inFolder(nest) },
];

/**
 * Resolved against the working directory when the module loads, so that has to be the folder that
 * holds `dist`, with the engine already built.
 */
const ENGINE = resolve('dist/resources/python/engine.js');
const COUNT = 200;
const STARTS = 10;
const WIDTH = 200;

/** Ends with what `use` answers, and leaves nothing on the disk. */
async function inFolder<Result>(use: (folder: string) => Promise<Result>): Promise<Result> {
  const folder = mkdtempSync(join(tmpdir(), 'bench-'));
  try {
    // Without `await` the `finally` would delete the folder while `use` is still working in it.
    return await use(folder);
  } finally {
    rmSync(folder, { recursive: true });
  }
}

/** What a short run of the built engine takes is mostly its start. */
function start(command: 'extract_pdf_dims' | 'intake_inspect') {
  return async (folder: string) => {
    const path = makePart(join(folder, 'part.pdf'), 0);
    const payload: EnginePayload =
      command === 'extract_pdf_dims'
        ? { type: command, pdf_path: path }
        : { type: command, input: path, deadline_s: 60, deep_check_s: 20 };
    const [whole, alone] = [[], []] as [number[], number[]];
    // The two kinds of run take turns, so a spell of load on the machine falls on both.
    for (let run = 0; run < STARTS; run++) {
      whole.push((await measureEngine(payload)).processorSeconds);
      alone.push((await measureNode(['--eval', ''])).processorSeconds);
    }
    // The fastest run is the one least disturbed by other work. With 0.08 s for the engine and
    // 0.04 s for Node.js this answers 80 ms and a ratio of 0.5.
    return { value: 1000 * Math.min(...whole), unit: 'ms', ratio: Math.min(...alone) / Math.min(...whole) };
  };
}

/** The whole run of the built engine, its start included. */
async function drawThumbnails(folder: string) {
  const jobs = Array.from({ length: COUNT }, (_, index) => ({
    job_id: String(index),
    pdf_path: makePart(join(folder, `${index}.pdf`), index),
    output_path: join(folder, `${index}.png`),
  }));
  const payload: EnginePayload = { type: 'pdf_thumb', width: WIDTH, jobs };
  const together = await timeOf(() =>
    promisify(execFile)(process.execPath, [ENGINE, 'convert', '--json', JSON.stringify(payload)]),
  );
  // Runs in this process, so unlike `together` it includes no start of another one.
  const oneByOne = await timeOf(() => {
    for (const { pdf_path, output_path } of jobs) {
      drawThumbnail({ pdfPath: pdf_path, outputPath: output_path, width: WIDTH });
    }
  });
  return { value: together / 1000, unit: 's', ratio: oneByOne / together };
}

async function prepareParts(folder: string) {
  const pdfs = Array.from({ length: COUNT }, (_, index) => makePart(join(folder, `${index}.pdf`), index));
  const prepareAll = (layer: string) => timeOf(() => pdfs.forEach((pdfPath) => void preparePart(pdfPath, layer)));
  await prepareAll('CutContour'); // Warms up.
  const withCutLine = await prepareAll('CutContour');
  return { value: withCutLine / COUNT, unit: 'ms', ratio: (await prepareAll('none')) / withCutLine };
}

/** The whole run of the built engine, its start included. */
async function nest(folder: string) {
  const parts = Array.from({ length: COUNT }, (_, index) => `part${index}`);
  const pdfs = parts.map((id, index) => [id, makePart(join(folder, `${id}.pdf`), index)]);
  queueParts(folder, Object.fromEntries(pdfs));
  // The whole set of 200 parts is queued before both runs; only how many of them the copies draw
  // on differs. With 20, each of those is placed ten times; with 200, once.
  const timeFor = (different: number) => {
    // Twenty columns and ten rows: copy 45 lies in column 5 of row 2, at x 270 and y 114. The last
    // copy is at 998 and 478, within the 1070 by 540 of the sheet.
    const copies = parts.map((_, index) => ({
      part: parts[index % different]!,
      rotation: index * 7,
      x: 10 + (index % 20) * 52,
      y: 10 + Math.floor(index / 20) * 52,
    }));
    const payload = { type: 'creating_nest_pdf', ...nestParts(folder, { width: 1070, height: 540, copies }) };
    return timeOf(() => promisify(execFile)(process.execPath, [ENGINE, 'convert', '--json', JSON.stringify(payload)]));
  };
  const placed = await timeFor(20);
  return { value: placed / 1000, unit: 's', ratio: (await timeFor(COUNT)) / placed };
}

function preparePart(pdfPath: string, layer: string): void {
  const cutLinePath = `${pdfPath}.svg`;
  // `CutContour` is the spot colour that makePart strokes with; `none` is no ink of these PDFs.
  // The SVG named here is the input of makeOutline, so this call comes first.
  makeCutLine({ pdfPath, outputPath: cutLinePath, search: { ratio: 0.1, layer, fallback_image_area: true } });
  const outputPath = `${pdfPath}_flattened.svg`;
  makeOutline({ cutLinePath, outputPath, samples: 20, tolerance: 0.1, decimals: 4, growth: 0.07 });
}

/** A keyring of some 5 cm with two hundred curves of artwork; every part has its own shape. */
function makePart(path: string, seed: number): string {
  const petals = 5 + (seed % 7);
  const flower = (radius: number) => {
    const point = (turn: number, reach: number) => {
      const angle = (2 * Math.PI * turn) / petals;
      return `${(75 + Math.cos(angle) * reach * radius).toFixed(2)} ${(75 + Math.sin(angle) * reach * radius).toFixed(2)}`;
    };
    const curves = Array.from(
      { length: petals },
      (_, i) => `${point(i + 0.2, 1.3)} ${point(i + 0.8, 1.3)} ${point(i + 1, 0.8)} c`,
    );
    // Each curve ends one petal further at reach 0.8, so the last one ends where the path began.
    // Control points lie at most 1.3 × 55 = 71.5 from the centre, within the 75 to the edge of the
    // page.
    return `${point(0, 0.8)} m ${curves.join(' ')} h`;
  };
  const artwork = Array.from({ length: 30 }, (_, i) => `${(i / 30).toFixed(2)} 0.5 0.8 rg ${flower(50 - i)} f`);
  const writer = new PdfWriter(path);
  // The page names its parent before that exists, so a reference is reserved here and the page
  // tree is added under it later.
  const pages = writer.reserve();
  const page = writer.add({
    Type: '/Page',
    Parent: pages,
    MediaBox: [0, 0, 150, 150],
    Resources: { ColorSpace: { Cut: spotColor('CutContour', [0, 1, 0, 0]) } },
    Contents: writer.addStream({}, `${artwork.join('\n')}\n/Cut CS 1 SCN ${flower(55)} S`),
  });
  writer.add({ Type: '/Pages', Kids: [page], Count: 1 }, pages);
  writer.finish(writer.add({ Type: '/Catalog', Pages: pages }));
  return path;
}

async function timeOf(work: () => unknown): Promise<number> {
  const started = performance.now();
  await work();
  return performance.now() - started;
}
