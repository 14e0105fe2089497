import type { Payload } from '../../shared/mediator/events.ts';
import type { DeliveredNesting } from '../../shared/nest/nestingResult.ts';
import type { NestingOptionsRecord, SavedRecord } from '../../shared/settingsRecords.ts';
import {
  CUT_MODE_SPOT,
  cutOutputModeOf,
  layersWithCutNames,
  resolveCutNames,
} from '../../shared/sticker/stickerCutNames.ts';
import { productOptions } from '../settings/nestingOptions.ts';

/** What the plug-in is told with each finished sheet. Settings come as they were saved; null: never. */

export function nestResult(sheet: DeliveredNesting, saved: NestingOptionsRecord | null) {
  const { spotColorOption: colour, whiteUnderOption } = productOptions('nesting_options', saved);
  const { enabled, layerName, layerNames = [layerName], spotName, cmykValues } = colour;
  const { cutlineWidthMode = 'original', renderMode = 'stroke' } = colour;
  return {
    type: 'QK_NEST_RESULT',
    ...sheetFields(sheet),
    layers: saved?.layers ?? [],
    pdfLayers: sheet.pdfLayers?.length ? sheet.pdfLayers : null,
    cutPdfPath: sheet.cutPdfPath ?? null,
    // The saved tint is the line's width; the colour itself is always full.
    spotColorOption: { enabled, layerName, layerNames, spotName, cmykValues, tint: 1, cutlineWidthMode, renderMode },
    whiteUnderOption,
  };
}

export function stickerNestResult(sheet: DeliveredNesting, saved: SavedRecord | null) {
  return { type: 'QK_STICKER_NESTING_OPEN_FILE', ...sheetFields(sheet), ...stickerCutPayload(saved) };
}

export function stickerSheetFile(file: Payload<'StickerSheetIllustratorOpen'>, saved: SavedRecord | null) {
  const settings = saved ?? {};
  return {
    type: 'QK_STICKER_SHEET_OPEN_FILE',
    filePath: file.pdfPath || file.filePath || '',
    ...stickerCutPayload(saved),
    registerMarkEnabled: settings['registerMarkEnabled'] !== false,
    cutlineOption: {
      cutlineWidth: settings['cutlineWidth'] ?? 0.1,
      cutlineOffset: settings['cutlineOffset'] ?? 3,
      kissCutEnabled: Boolean(settings['kissCutEnabled']),
      kissCutWidth: settings['kissCutWidth'] ?? 0.1,
      kissCutOffset: settings['kissCutOffset'] ?? 2,
    },
    uuid: file.uuid || '',
    fileName: file.fileName || '',
  };
}

export function preprocessOrder({ filePaths, files }: Payload<'IllustratorPreprocess'>, saved: SavedRecord | null) {
  const { outputPath, layer1, layer2, layers } = saved ?? {};
  return {
    type: 'QK_PREPROCESS',
    filePaths,
    files: files ?? [],
    options: { outputPath: outputPath || '', layer1: layer1 || '', layer2: layer2 || '', layers: layers || [] },
  };
}

/** The layers and colours of a sticker's cut lines. */
export function stickerCutPayload(saved: SavedRecord | null) {
  const names = resolveCutNames(saved);
  return {
    layers: layersWithCutNames(saved?.['layers'], names),
    overPrint: cutOutputModeOf(saved) === CUT_MODE_SPOT,
    spotColorOption: {
      enabled: Boolean(saved?.['spotColorEnabled']),
      dieCutSpotName: names.die,
      kissCutSpotName: names.kiss,
    },
  };
}

function sheetFields({ hotfolder, processId, nestedPdfPath, pdfResult, jobId, totalGroups }: DeliveredNesting) {
  return {
    hotfolder,
    processId,
    nestedPdfPath,
    pdfResult,
    filePath: nestedPdfPath || '',
    jobId: jobId || '',
    totalGroups: totalGroups || 0,
  };
}
