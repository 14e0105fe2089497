import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import * as mupdf from 'mupdf';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { readCutPdf } from '../../../engine/nesting/writeCutPdf.ts';
import { readSilhouette } from '../../../engine/outline/silhouette.ts';
import { toRing } from '../../../engine/pdf/curves.ts';
import { queueParts } from '../../../engine/testing/nestJob.ts';
import { sampleProfile } from '../../../engine/testing/sampleProfile.ts';
import { Database } from '../../node/Database.ts';
import { runtime } from '../../node/runtime.ts';
import { unite } from '../../shared/geometry/clipper.ts';
import { type Path, signedArea } from '../../shared/geometry/path.ts';
import type { NestingOptionsRecord } from '../../shared/settingsRecords.ts';
import { perMM } from '../../shared/units.ts';
import { sha256Hex } from '../icc/iccProfile.ts';
import { userProfileDir } from '../icc/outputProfiles.ts';
import { workFolderPath } from '../settings/workFolders.ts';
import { startNestingRoad } from './nestingStage.ts';
import { readPdfFailure } from './pdfFailure.ts';

const { userDataDir } = runtime();
const dropFolder = join(userDataDir, 'drop');

/** Outlines in points, on a page with a margin of 10. */
const shapes = {
  triangle: '10 10 m 95 10 l 10 95 l h',
  bar: '10 10 m 130 10 l 130 50 l 10 50 l h',
  corner: '10 10 m 110 10 l 110 40 l 40 40 l 40 110 l 10 110 l h',
  house: '10 10 m 70 10 l 70 60 l 40 90 l 10 60 l h',
};
/** Copies by name: three groups of copies, and single parts. */
const quantities: Record<string, number> = { triangle: 12, bar: 6, corner: 1, house: 1 };
const total = 20;

/** A part as customers send it: its picture, and a cut line on a layer of its own. */
function drop(name: keyof typeof shapes, color: string, folder = dropFolder) {
  const pdf = new mupdf.PDFDocument();
  const layer = pdf.addObject({ Type: 'OCG', Name: pdf.newString('칼선') });
  const content = `${color} rg ${shapes[name]} f /OC /Cut BDC 0 1 0 0 K 0.1 w ${shapes[name]} S EMC`;
  pdf.insertPage(-1, pdf.addPage([0, 0, 140, 120], 0, { Properties: { Cut: layer } }, content));
  pdf
    .getTrailer()
    .get('Root')
    .put('OCProperties', { OCGs: [layer], D: {} });
  writeFileSync(join(folder, `${name}.pdf`), pdf.saveToBuffer('').asUint8Array());
  pdf.destroy();
}

let road: Awaited<ReturnType<typeof startNestingRoad>>;
beforeAll(async () => {
  mkdirSync(dropFolder);
  road = await startNestingRoad(dropFolder);
});
afterAll(() => road.stop());

async function partsToNest() {
  for (const [index, name] of Object.keys(shapes).entries())
    drop(name as keyof typeof shapes, `0.${index + 2} 0.4 0.8`);
  return (await road.readyParts(Object.keys(shapes).length)).map(({ job_id, folder_path, file_name }) => {
    return {
      uuid: job_id,
      folderPath: folder_path,
      fileName: file_name,
      quantity: quantities[file_name.replace('.pdf', '')]!,
    };
  });
}

async function saveOptions(options: NestingOptionsRecord) {
  const sheet = { width: 300, height: 200, gap: 2, registerMark: 5, registerMarkMargin: 2.5, binPadding: 5 };
  await road.services.settings.saveSettings('nesting_options', { ...sheet, ...options });
}

const cmyk = sampleProfile();

it.each<[string, NestingOptionsRecord]>([
  ['original', { cutMode: 'original' }],
  [
    'qk',
    {
      cutMode: 'qk',
      cutWidthMode: 'hairline',
      iccPath: join(userProfileDir(), 'press.icc'),
      iccSha256: sha256Hex(cmyk),
    },
  ],
])('takes parts from the hot folder to a delivered sheet, in cut mode "%s"', async (cutMode, options) => {
  mkdirSync(userProfileDir(), { recursive: true });
  writeFileSync(join(userProfileDir(), 'press.icc'), cmyk);
  await saveOptions(options);
  const items = await partsToNest();
  const result = await road.nest(items);
  expect(result).toMatchObject({ totalParts: total, totalGroups: 3, pdfResult: 0 });

  const { nestedPdfPath, cutPdfPath } = await road.confirm(result);
  const number = cutMode === 'qk' ? '002' : '001';
  const names = readdirSync(dirname(nestedPdfPath!));
  expect(basename(dirname(nestedPdfPath!))).toBe(number);
  if (result.qkOutput) expect(names.sort()).toEqual([result.qkOutput.cutName, result.qkOutput.printName]);
  else expect([names, cutPdfPath]).toEqual([[basename(nestedPdfPath!)], null]);

  checkPrint(nestedPdfPath!);
  if (cutPdfPath) checkCuts(cutPdfPath);
  else expect(separationsIn(nestedPdfPath!)).toContain('CutContour');
  expect(await road.services.startInit.getQueuedThumb()).toEqual([]);
  expect(readdirSync(join(workFolderPath('hotfolder'), 'queued'))).toEqual([]);
  expect(recordedCopies(result.processId)).toEqual(Object.values(quantities).sort());
});

it('makes the production PDF of stickers', async () => {
  const workFolder = workFolderPath('hotfolderSticker');
  drop('house', '0.5 0.4 0.8', userDataDir);
  queueParts(workFolder, { sticker: join(userDataDir, 'house.pdf') });
  const item = { uuid: 'sticker', folderPath: join(workFolder, 'queued/sticker'), fileName: 'house.pdf', quantity: 5 };
  await road.services.settings.saveSettings('sticker_nesting_options', { width: 300, height: 200, outputPath: '' });
  const result = await road.nest([item], 'sticker');
  expect(result).toMatchObject({ totalParts: 5, hotfolder: workFolder, qkOutput: null });

  const { nestedPdfPath } = await road.confirm(result);
  expect(basename(nestedPdfPath!)).toMatch(/^s_\d{6}_001\.pdf$/);
  const standingAlone = readSilhouette(open(nestedPdfPath!), 150);
  expect(standingAlone).toHaveLength(item.quantity + 4); // The marks are L-shaped, one in each corner.
  expect(separationsIn(nestedPdfPath!)).toContain('CutContour');
  expect(recordedCopies('sticker')).toEqual([item.quantity]);
});

it('leaves every part in the queue when the PDF could not be made', async () => {
  await saveOptions({ cutMode: 'original' });
  const workFolder = workFolderPath('hotfolder');
  const items = (['house', 'corner'] as const).map((uuid) => {
    drop(uuid, '0.5 0.4 0.8', userDataDir);
    queueParts(workFolder, { [uuid]: join(userDataDir, `${uuid}.pdf`) });
    return { uuid, folderPath: join(workFolder, 'queued', uuid), fileName: `${uuid}.pdf`, quantity: 1 };
  });
  rmSync(join(items[0]!.folderPath, 'original.pdf'));
  const result = await road.nest(items);
  expect(result).toMatchObject({ totalParts: 2, pdfResult: null, nestedPdfSize: 0, nestedThumbPath: null });
  // What the user will read names the part.
  expect(await readPdfFailure(dirname(result.nestedPdfPath!))).toContain('house.pdf: ERR_PDF_NOT_FOUND');
  await expect(road.confirm(result)).rejects.toThrow('The sheet has no PDF');
  expect(readdirSync(join(workFolder, 'queued')).sort()).toEqual(['corner', 'house']);
  expect(recordedCopies(result.processId)).toEqual([]);
});

function open(path: string) {
  const pdf = mupdf.Document.openDocument(readFileSync(path), 'application/pdf') as mupdf.PDFDocument;
  const page = pdf.loadPage(0) as mupdf.PDFPage;
  const [, , right, bottom] = page.getBounds();
  expect([right / perMM, bottom / perMM]).toEqual([expect.closeTo(300, 3), expect.closeTo(200, 3)]);
  return page;
}

/** Every copy stands alone in the picture, as large as its part: none is missing, cut off or covered. */
function checkPrint(path: string) {
  const areas = readSilhouette(open(path), 300).map((curve) => signedArea(toRing(curve, 20)));
  const copies = Object.entries({ triangle: 3612, house: 3900, bar: 4800, corner: 5100 }).flatMap(([name, area]) => {
    return Array<number>(quantities[name]!).fill(area);
  });
  const marks = Array<number>(4).fill(Math.PI * (2.5 * perMM) ** 2);
  expect(areas).toHaveLength(marks.length + copies.length);
  const shares = areas.sort((a, b) => a - b).map((area, index) => area / [...marks, ...copies][index]!);
  expect([Math.min(...shares), Math.max(...shares)]).toEqual([expect.closeTo(1, 1), expect.closeTo(1, 1)]);
}

/** One closed cut a copy; together they cover as much as each alone, so none crosses another. */
function checkCuts(path: string) {
  open(path);
  const cuts = readCutPdf(path).map(({ curve }) => toRing(curve, 20).map((value) => Math.round(value * 1000)));
  const covered = (rings: readonly Path[]) => rings.reduce((sum, ring) => sum + Math.abs(signedArea(ring)), 0);
  expect(cuts).toHaveLength(total);
  expect(covered(unite(cuts)) / covered(cuts)).toBeCloseTo(1, 6);
}

/** The inks of a PDF beside the four process colours. */
function separationsIn(path: string): string[] {
  const pdf = mupdf.Document.openDocument(readFileSync(path), 'application/pdf') as mupdf.PDFDocument;
  const objects = Array.from({ length: pdf.countObjects() - 1 }, (_, index) => pdf.newIndirect(index + 1).resolve());
  return Array.from(objects.join('\n').matchAll(/\/Separation\s*\/(\w+)/g), ([, name]) => name!);
}

function recordedCopies(processId: string): number[] {
  const database = new Database(join(userDataDir, 'moxtrel_qk.db'), { readOnly: true });
  const rows = database.prepareColumn('SELECT part_count FROM nesting_records WHERE process_id = ?').all(processId);
  database.close();
  return (rows as number[]).sort();
}
