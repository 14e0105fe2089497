import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import { copyBeside } from '../../node/deliverFile.ts';
import { makeFolder, removeWhenFree } from '../../node/files.ts';
import { runEngine } from '../../service/engine/runEngine.ts';
import { nextSheetNames, sheetPdfCommand } from '../../service/nesting/SheetProduction.ts';
import { nestBoxes } from '../../service/placement/nestBoxes.ts';
import { stickerProductionOptions } from '../../service/sticker/stickerProduction.ts';
import type { SheetChannels, SheetPdfOrder } from '../../shared/channels/index.ts';
import type { StickerProductionPdf } from '../../shared/engineCommands.ts';
import { messageOf } from '../../shared/errors.ts';
import type { Answers } from '../ChannelDesk.ts';
import type { ShellContext } from '../context.ts';
import { orFailure, present } from '../outcome.ts';

const SHEET_LIMIT_MS = 120_000;

/** Packing boxes on sheets and writing a packed sheet as a PDF. */
export function sheetAnswers(shell: ShellContext): Answers<SheetChannels> {
  return {
    'sheet:nestBoxes': ({ boxes, sheetW, sheetH, options }) => {
      try {
        return nestBoxes(boxes, sheetW, sheetH, options);
      } catch (error) {
        console.error(`[Shell] The boxes could not be placed: ${messageOf(error)}`);
        const count = boxes.length;
        const stats = { totalBoxes: count, placedCount: 0, unplacedCount: count, pageCount: 0, fillRates: [] };
        return { pages: [], unplaced: boxes, stats };
      }
    },

    'sheet:createNestPdf': (order) => orFailure(() => createSheetPdf(shell, order)),

    'sheet:completeNest': (sheet) =>
      orFailure(async () => {
        const production = present(shell.services.get('sheetProduction'), 'The production of sheets');
        return { ok: true as const, output: await production.produce(sheet) };
      }),
  };
}

async function createSheetPdf(shell: ShellContext, order: SheetPdfOrder) {
  const { engine, outputProfiles } = shell;
  const profile = order.outputProfile && {
    output_profile: (await outputProfiles?.resolveVerifiedProfile(order.outputProfile)) ?? null,
  };
  const production = order.outputProfile === 'stickerSheet' && { production: await stickerProduction(shell, order) };

  const { outputDir, outputFileName } = order;
  await makeFolder(outputDir);
  // A sheet that is numbered shows up when it is whole: the folder may be watched.
  const made = join(outputDir, outputFileName || `incoming.${randomUUID().slice(0, 8)}.part`);
  const payload = { ...sheetPdfCommand(order, made), ...profile, ...production };
  try {
    const { count } = await runEngine({ payload, label: 'SheetPDF', timeout: SHEET_LIMIT_MS }, engine);
    return {
      ok: true as const,
      output: outputFileName
        ? made
        : join(outputDir, await copyBeside(made, outputDir, await nextSheetNames(outputDir))),
      count: count ?? order.items.length,
    };
  } finally {
    if (!outputFileName) await removeWhenFree(made);
  }
}

/** How the user's sticker sheets are cut. Their press is named with the sheet itself. */
async function stickerProduction(shell: ShellContext, { isFinished }: SheetPdfOrder): Promise<StickerProductionPdf> {
  const settings = await shell.waitForSettingsService();
  const options = await settings.loadSettings('sticker_sheet_nesting_options').catch(() => null);
  const { output_profile: _, ...production } = await stickerProductionOptions(options, 'stickerSheet', {
    includeKiss: isFinished === true || options?.['kissCutEnabled'] === true,
    title: 'Moxtrel sticker (sheet)',
    resolveVerifiedProfile: async () => null,
  });
  return production;
}
