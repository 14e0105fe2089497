import { existsSync } from 'node:fs';
import { mkdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { askFolder } from '../../node/askFolder.ts';
import { readText, replaceFile } from '../../node/files.ts';
import { messageOf } from '../../shared/errors.ts';
import { t } from '../../shared/i18n/i18n.ts';
import type { GroupedItems } from '../../shared/nest/groupedItems.ts';
import type { OffsetEntry, QkOutput } from '../../shared/nest/nestingResult.ts';
import type { ServiceLogger } from '../base/ServiceLogger.ts';
import { PRODUCTION_PDF_NAME } from '../sticker/stickerProduction.ts';
import { FailureToTell } from './FailureToTell.ts';
import { isSticker } from './jobSettings.ts';
import type { NestThumbnail } from './NestThumbnail.ts';
import { CUT_PDF_NAME, CUT_PREVIEW_NAME, outputBase, outputPdfNames, resolveOutputTarget } from './outputNames.ts';
import { notePdfFailure } from './pdfFailure.ts';
import {
  addSpotColor,
  createNestedPdf,
  createProductionPdf,
  type OutputSettings,
  type SheetOrder,
} from './sheetFiles.ts';

export interface SheetPdfs {
  made: boolean;
  spotColor: boolean;
  /** The cut lines should have got an ink of their own, and did not. */
  lacksCutInk: boolean;
  size: number;
  thumbnail: string | null;
  qkOutput: QkOutput | null;
  missingFonts: string[];
}

/** Has everything made that the sheet is printed and cut from. Without its PDF a sheet can be looked at, but not delivered. */
export async function makeSheetPdfs(
  order: SheetOrder & { groupedItems: GroupedItems },
  finalSvg: string | null,
  offsets: OffsetEntry[],
  settings: OutputSettings,
  thumbnail: NestThumbnail,
  logger: ServiceLogger,
): Promise<SheetPdfs> {
  const { folder, uuid } = order.output;
  const pdf = join(folder, 'nested.pdf');
  const forSticker = isSticker(order.productType);
  const isCutApart = !forSticker && settings.keyring?.cutMode === 'qk';
  await mkdir(folder, { recursive: true });
  if (finalSvg !== null) await replaceFile(join(folder, `${uuid}_final.svg`), finalSvg);

  let missingFonts: string[];
  try {
    missingFonts = await createNestedPdf(order, offsets, settings, logger);
  } catch (error) {
    if (error instanceof FailureToTell) throw error;
    logger.error(`creating_nest_pdf failed: ${messageOf(error)}`);
    await notePdfFailure(folder, messageOf(error), order.groupedItems);
    return {
      made: false,
      spotColor: false,
      lacksCutInk: false,
      size: 0,
      thumbnail: null,
      qkOutput: null,
      missingFonts: [],
    };
  }

  let spotColor = false;
  const wantsCutInk = order.spotColorOption.enabled && !isCutApart;
  if (wantsCutInk) {
    spotColor = await addSpotColor(pdf, order).then(
      () => true,
      (error) => {
        logger.error(`add_spot_color failed: ${messageOf(error)}`);
        return false;
      },
    );
  }
  if (forSticker) {
    const { ok, error = '' } = await createProductionPdf(folder, settings.sticker, logger);
    if (!ok) throw new FailureToTell(error, t('stickerProduction.failed', { error }));
  }

  // A large sheet takes long to draw: the window shows the result first and the picture when it comes.
  const thumbnailPath = join(folder, `nested_thumb_${Date.now()}.png`);
  thumbnail.draw(pdf, thumbnailPath).then(
    () => logger.log(`nested PDF thumbnail generated: ${thumbnailPath}`),
    (error) => logger.error(`nested PDF thumbnail failed: ${messageOf(error)}`),
  );
  const size = await sizeOf(forSticker ? join(folder, PRODUCTION_PDF_NAME) : pdf);
  const qkOutput = isCutApart ? await announceOutput(order, size ?? 0, logger) : null;
  // Stickers get it once more in their production PDF.
  const lacksCutInk = wantsCutInk && !spotColor && !forSticker;
  return { made: true, spotColor, lacksCutInk, size: size ?? 0, thumbnail: thumbnailPath, qkOutput, missingFonts };
}

/** The names that the confirmation will give the print and the cut PDF. */
async function announceOutput(
  { workFolder, output: { folder } }: SheetOrder,
  printSize: number,
  logger: ServiceLogger,
): Promise<QkOutput | null> {
  try {
    const cutSize = await sizeOf(join(folder, CUT_PDF_NAME));
    if (cutSize === null) return null;
    const base = await outputBase(workFolder);
    const target = await askFolder(base, () => resolveOutputTarget(base));
    const { print, cut } = outputPdfNames({ ...target, prefix: 'k', hasCutPdf: true });
    const preview = join(folder, CUT_PREVIEW_NAME);
    return {
      printName: print,
      cutName: cut!,
      printSize,
      cutSize,
      cutPreviewPath: existsSync(preview) ? preview : null,
      outputHint: { dateKey: target.dateKey, seq: target.seqNum },
      warnings: (await readLayerRecord(folder)).cut_pdf_warnings,
    };
  } catch (error) {
    logger.warn(`The names of the output are not known yet: ${messageOf(error)}`);
    return null;
  }
}

/** What the engine says about the PDFs of a finished cut; empty lists when it says nothing. */
export async function readLayerRecord(
  folder: string,
): Promise<{ layers: unknown[]; cut_pdf_warnings: QkOutput['warnings'] }> {
  const record = await readText(join(folder, 'nested.layers.json'))
    .then((text) => JSON.parse(text ?? 'null'))
    .catch(() => null);
  const listIn = (member: string) => (Array.isArray(record?.[member]) ? record[member] : []);
  return { layers: listIn('layers'), cut_pdf_warnings: listIn('cut_pdf_warnings') };
}

async function sizeOf(path: string): Promise<number | null> {
  return stat(path).then(
    ({ size }) => size,
    () => null,
  );
}
