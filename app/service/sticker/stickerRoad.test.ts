import type { ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import sharp from 'sharp';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { Database } from '../../node/Database.ts';
import { runtime } from '../../node/runtime.ts';
import type { JobRow } from '../../shared/jobs.ts';
import { killEngineProcesses } from '../engine/engineProcesses.ts';
import { startHotFolder, startHotFolderProcess } from '../hotfolder/hotFolderStage.ts';
import { jobFiles, queuedJobIds, readTicket } from '../hotfolder/jobFolders.ts';
import { startNestingRoad } from '../nesting/nestingStage.ts';
import { workFolderPath } from '../settings/workFolders.ts';

const { userDataDir } = runtime();
const dropFolder = join(userDataDir, 'drop');
const output = join(userDataDir, 'finished');
const workPath = workFolderPath('hotfolderSticker');
const databaseFile = join(userDataDir, 'moxtrel_qk.db');

beforeEach(() => {
  for (const folder of [dropFolder, output, workPath]) rmSync(folder, { recursive: true, force: true });
  if (existsSync(databaseFile)) {
    const database = new Database(databaseFile);
    database.exec('DELETE FROM jobs');
    database.close();
  }
  mkdirSync(dropFolder);
  mkdirSync(join(userDataDir, 'settings'), { recursive: true });
  const settings = { outputPath: output, targetSizeMm: 30 };
  writeFileSync(join(userDataDir, 'settings', 'sticker_nesting_options.json'), JSON.stringify(settings));
});

/** A drawing; where it has no ground of its own, no model is needed to find it. */
async function draw(name: string, { pixels = 800, ground = 'none' } = {}): Promise<Buffer> {
  const drawing = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 100 100" width="${pixels}" height="${pixels}">
    <rect width="100" height="100" fill="${ground}"/><circle cx="40" cy="45" r="30" fill="#c33"/>
    <path d="M30 60h60v30h-60z" fill="#36c"/></svg>`;
  return sharp(Buffer.from(drawing))
    .toFormat(name.endsWith('.jpg') ? 'jpeg' : 'png')
    .toBuffer();
}

/** What became of each picture, by its name. */
async function stickers(): Promise<string[]> {
  const database = new Database(databaseFile, { readOnly: true });
  const rows = new Map(
    database
      .prepare<[], JobRow>('SELECT * FROM jobs')
      .all()
      .map((row) => [row.job_id, row]),
  );
  database.close();
  const states = (await queuedJobIds(workPath)).map((jobId) => {
    const { ticket, original, flattened } = jobFiles(workPath, jobId);
    const record = readTicket(ticket);
    const isMade = existsSync(original) && existsSync(flattened) && record?.pdf_size;
    const row = rows.get(jobId);
    const isDelivered = row?.output_path && readFileSync(original).equals(readFileSync(row.output_path));
    return [record?.original_name, isMade && 'made', isDelivered && 'delivered', row?.verify_status, row?.options_json]
      .filter(Boolean)
      .join(' ');
  });
  return states.sort();
}

test('dropped pictures become stickers that can be nested, or the list says why not', async () => {
  const road = await startNestingRoad(dropFolder, 'hotfolder-sticker');
  try {
    writeFileSync(join(dropFolder, 'cut.png'), await draw('cut.png'));
    writeFileSync(join(dropFolder, 'photo.jpg'), await draw('photo.jpg', { ground: '#eee' }));
    writeFileSync(join(dropFolder, 'small.png'), await draw('small.png', { pixels: 100 }));
    const parts = await road.readyParts(3);
    await vi.waitFor(async () =>
      expect(await stickers()).toEqual([
        'cut.png made delivered',
        'photo.jpg made delivered',
        expect.stringMatching(/^small\.png made delivered dpi_warning 해상도 \d+dpi \(권장 350dpi\)$/),
      ]),
    );

    const whole = await draw('torn.png');
    writeFileSync(join(dropFolder, 'torn.png'), Buffer.concat([whole.subarray(0, 3000), whole.subarray(-12)]));
    await vi.waitFor(async () => expect(await stickers()).toContain('torn.png fail ERR_PICTURE_DAMAGED'));

    const items = parts.map(({ job_id, folder_path, file_name }) => {
      return { uuid: job_id, folderPath: folder_path, fileName: file_name, quantity: 2 };
    });
    expect(await road.nest(items, 'sticker')).toMatchObject({ totalParts: 6, pdfResult: 0 });
  } finally {
    road.stop();
  }
});

test('a picture among the keyrings gets its cut line by the steps of its own', async () => {
  const { services, stop } = await startHotFolder(dropFolder);
  try {
    const { folder, ticket, original, flattened } = jobFiles(workFolderPath('hotfolder'), 'charm');
    mkdirSync(folder, { recursive: true });
    writeFileSync(join(folder, 'original.png'), await draw('charm.png'));
    writeFileSync(ticket, JSON.stringify({ original_name: 'charm.png', source_type: 'image' }));
    await services.image.respondToRemoveBackgroundImage({ productType: 'keyring' });
    expect([original, flattened].map((file) => existsSync(file))).toEqual([true, true]);
    await vi.waitFor(() => expect(readdirSync(output, { recursive: true }).join()).toMatch(/charm\.pdf$/));
  } finally {
    stop();
  }
});

let application: ChildProcess;
const startApplication = () => {
  application = startHotFolderProcess(dropFolder, 'hotfolder-sticker');
};
const killApplication = async () => {
  application.kill('SIGKILL');
  await once(application, 'exit');
};
afterEach(killEngineProcesses);

test('an application that is killed among its pictures finishes each of them once', async () => {
  const names = Array.from({ length: 8 }, (_, index) => `picture ${10 + index}.png`);
  for (const name of names) writeFileSync(join(dropFolder, name), await draw(name));
  for (const finished of [1, 4]) {
    startApplication();
    await vi.waitFor(
      async () => {
        const pdfs = (await queuedJobIds(workPath)).filter((jobId) => existsSync(jobFiles(workPath, jobId).original));
        expect(pdfs.length).toBeGreaterThanOrEqual(finished);
      },
      { interval: 1 },
    );
    await killApplication();
  }
  startApplication();
  try {
    const expected = names.map((name) => `${name} made delivered`);
    await vi.waitFor(async () => expect(await stickers()).toEqual(expected));
    const delivered = readdirSync(output, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile());
    expect(delivered.map(({ name }) => name).sort()).toEqual(names.map((name) => name.replace('.png', '.pdf')));
  } finally {
    await killApplication();
  }
});
