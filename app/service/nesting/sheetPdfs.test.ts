import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it, vi } from 'vitest';
import { config } from '../../shared/mediator/Config.ts';
import { createLogger } from '../base/ServiceLogger.ts';
import type { EngineStep } from '../engine/runEngine.ts';
import { workFolderPath } from '../settings/workFolders.ts';
import { nestConfigOf } from './jobSettings.ts';
import type { NestThumbnail } from './NestThumbnail.ts';
import { runFolderPath } from './runFolder.ts';
import { makeSheetPdfs } from './sheetPdfs.ts';

vi.mock('../engine/runEngine.ts', () => ({
  runEngine: async ({ payload }: EngineStep) => {
    if (payload.type === 'add_spot_color') throw new Error('ERR_PDF_DAMAGED');
    return {};
  },
}));

it.each<[string, boolean, { productType?: string; enabled?: boolean }]>([
  ['the cutter goes by an ink that failed', true, {}],
  ['the shop wants no ink for its cut lines', false, { enabled: false }],
  ['stickers get theirs in the production PDF', false, { productType: 'sticker' }],
])(
  'tells whether a sheet lacks its cut ink: %s',
  async (_case, lacksCutInk, { productType = 'keyring', enabled = true }) => {
    const { nestOptions, spotColorOption } = structuredClone(config);
    const workFolder = workFolderPath('hotfolder');
    const output = { folder: runFolderPath(workFolder, productType), uuid: productType };
    const order = { productType, config: nestConfigOf(nestOptions), workFolder, output, nestOptions, groupedItems: {} };
    const thumbnail = { draw: async () => writeFileSync(join(output.folder, 'drawn'), '') } as Partial<NestThumbnail>;
    const pdfs = await makeSheetPdfs(
      { ...order, spotColorOption: { ...spotColorOption, enabled } },
      null,
      [],
      { keyring: null, sticker: null },
      thumbnail as NestThumbnail,
      createLogger('sheetPdfs'),
    );
    expect(pdfs).toMatchObject({ made: true, lacksCutInk });
  },
);
