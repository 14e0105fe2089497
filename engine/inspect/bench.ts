import { execFile } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { promisify } from 'node:util';
import sharp from 'sharp';
import { type EnginePayload, readReply } from '../../app/shared/engineCommands.ts';
import type { Inspection } from '../../app/shared/intake/inspectCommand.ts';
import { PdfWriter } from '../pdf/PdfWriter.ts';
import type { PdfDictionary } from '../pdf/values.ts';

export const benchmarks = [
  { name: 'inspection of 200 pages of text', run: () => inspect(writeText) },
  { name: 'inspection of 1,000 scanned pages of 350 MB', run: () => inspect(writeScans) },
  { name: 'memory for inspecting 1,000 scanned pages of 350 MB', run: () => inspect(writeScans, 'memory') },
];

const ENGINE = resolve('dist/resources/python/engine.js');

/** Tells at the end how much memory the process had at most, in kilobytes. */
const TELL_MEMORY =
  'data:text/javascript,process.on("exit",()=>console.error("memory",process.resourceUsage().maxRSS))';

/** What the built engine says that it took, without the start of its process. */
async function inspect(write: (path: string) => Promise<void> | void, figure: 'time' | 'memory' = 'time') {
  const folder = mkdtempSync(join(tmpdir(), 'bench-'));
  try {
    const input = join(folder, 'job.pdf');
    await write(input);
    const payload: EnginePayload = { type: 'intake_inspect', input, deadline_s: 110, deep_check_s: 20 };
    const args = ['--import', TELL_MEMORY, ENGINE, 'convert', '--json', JSON.stringify(payload)];
    const { stdout, stderr } = await promisify(execFile)(process.execPath, args);
    const answer = stdout
      .split('\n')
      .map(readReply)
      .findLast((message) => message?.ok) as unknown as Inspection;
    if (answer.verdict !== 'ok') throw new Error(JSON.stringify(answer.findings));
    if (figure === 'time') return { value: answer.info.elapsed_ms / 1000, unit: 's' };
    return { value: Number(/memory (\d+)/.exec(stderr)?.[1]) / 1024, unit: 'MB' };
  } finally {
    rmSync(folder, { recursive: true });
  }
}

const LETTERS = 'etaoinshrdlucmfwypvbgkjqxz';

function writeText(path: string): void {
  const word = (seed: number) =>
    Array.from({ length: 2 + (seed % 7) }, (_, at) => LETTERS[(seed * (at + 3)) % LETTERS.length]).join('');
  const line = (seed: number) => Array.from({ length: 12 }, (_, at) => word(seed * 31 + at * 17)).join(' ');
  writePages(path, 200, (writer, page) => {
    const lines = Array.from({ length: 50 }, (_, at) => `[(${line(page * 50 + at)})-250(and)]TJ 0 -14 Td`);
    return { Contents: writer.addStream({}, `BT /F 10 Tf 50 790 Td\n${lines.join('\n')}\nET`) };
  });
}

async function writeScans(path: string): Promise<void> {
  const [width, height] = [1200, 1700];
  const grain = Buffer.from(Array.from({ length: width * height }, (_, at) => 150 + (((at * 2654435761) >>> 24) % 60)));
  const scan = await sharp(grain, { raw: { width, height, channels: 1 } })
    .jpeg({ quality: 62 })
    .toBuffer();
  const image = { Type: '/XObject', Subtype: '/Image', Width: width, Height: height, BitsPerComponent: 8 };
  writePages(path, 1000, (writer) => {
    const picture = writer.addRawStream({ ...image, ColorSpace: '/DeviceGray', Filter: '/DCTDecode' }, scan);
    return { Contents: writer.addStream({}, 'q 595 0 0 842 0 0 cm /Scan Do Q'), XObject: { Scan: picture } };
  });
}

function writePages(path: string, count: number, write: (writer: PdfWriter, page: number) => PdfDictionary): void {
  const writer = new PdfWriter(path);
  const tree = writer.reserve();
  const program = writer.addStream({}, 'an embedded font, which nobody draws here');
  const font = { Type: '/Font', Subtype: '/TrueType', BaseFont: '/Text', FontDescriptor: { FontFile2: program } };
  const F = writer.add(font);
  const pages = Array.from({ length: count }, (_, page) => {
    const { Contents, XObject } = write(writer, page);
    const Resources = { Font: { F }, XObject };
    return writer.add({ Type: '/Page', Parent: tree, MediaBox: [0, 0, 595, 842], Resources, Contents });
  });
  writer.add({ Type: '/Pages', Kids: pages, Count: count }, tree);
  writer.finish(writer.add({ Type: '/Catalog', Pages: tree }));
}
