import { join } from 'node:path';
import type { GroupedItems } from '../../shared/nest/groupedItems.ts';
import type { NestingResult } from '../../shared/nest/nestingResult.ts';
import type { ServiceLogger } from '../base/ServiceLogger.ts';
import type { NestThumbnail } from './NestThumbnail.ts';
import type { PlacedSheet } from './placeSheet.ts';
import { calculateOffsets } from './rotationOffsets.ts';
import type { OutputSettings, SheetOrder } from './sheetFiles.ts';
import { makeSheetPdfs } from './sheetPdfs.ts';

export interface FinishedJob extends Omit<SheetOrder, 'output'> {
  jobId: string;
  /** On the monotonic clock. */
  startedAt: number;
  groupedItems: GroupedItems;
  /** Null: no part has a uuid, so there is no place for files. */
  output: SheetOrder['output'] | null;
}

/** Has the PDFs of a placed sheet made, and answers what the window shows of them. */
export async function finishJob(
  job: FinishedJob,
  sheet: PlacedSheet,
  settings: OutputSettings,
  thumbnail: NestThumbnail,
  logger: ServiceLogger,
): Promise<NestingResult> {
  const { jobId, groupedItems, output, nestOptions, productType, workFolder } = job;
  const offsets = await calculateOffsets(sheet.groupResults, groupedItems, logger);
  const pdfs =
    output && (await makeSheetPdfs({ ...job, output }, sheet.finalSvg, offsets, settings, thumbnail, logger));
  const requestedQuantities: Record<string, number> = {};
  for (const { uuid, quantity } of Object.values(groupedItems).flat()) {
    if (uuid) requestedQuantities[uuid] = (requestedQuantities[uuid] ?? 0) + quantity;
  }
  return {
    jobId,
    processId: output?.uuid ?? '',
    hotfolder: workFolder,
    groups: sheet.groupResults,
    totalGroups: Object.keys(groupedItems).length,
    finalSvg: sheet.finalSvg,
    offsets,
    pdfResult: pdfs?.made ? 0 : null,
    spotColorResult: pdfs?.spotColor ? 0 : null,
    lacksCutInk: pdfs?.lacksCutInk ?? false,
    totalParts: sheet.groupResults.reduce((sum, { placement }) => sum + placement.polygons.length, 0),
    durationMs: Math.round(performance.now() - job.startedAt),
    sheets: 1,
    nestedPdfPath: output && join(output.folder, 'nested.pdf'),
    nestedPdfSize: pdfs?.size ?? 0,
    nestedThumbPath: pdfs?.thumbnail ?? null,
    requestedQuantities,
    leftOver: sheet.leftOver,
    missingFonts: pdfs?.missingFonts ?? [],
    binWidth: nestOptions.nestWidth || 0,
    binHeight: nestOptions.nestHeight || 0,
    productType,
    nestingYield: sheet.nestingYield,
    qkOutput: pdfs?.qkOutput ?? null,
  };
}
