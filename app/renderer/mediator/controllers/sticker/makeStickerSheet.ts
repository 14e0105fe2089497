import { localFileAddress } from '../../../../shared/address.ts';
import type { RegisterMark, WhiteUnder } from '../../../../shared/engineCommands.ts';
import { translateFailReason } from '../../../../shared/failReasons.ts';
import type { JobTicket } from '../../../../shared/jobs.ts';
import type { StickerForSheet } from '../../../../shared/mediator/events.ts';
import { CORNER_MARKS } from '../../../../shared/nest/registerMarks.ts';
import { valuesInUse } from '../../../../shared/settings/fields.ts';
import { type StickerSheetOptions, stickerSheetFields } from '../../../../shared/settings/stickers.ts';
import { t } from '../../../i18nRenderer.ts';
import { folderOfToday, joinPath } from '../../../paths.ts';
import { measurePdf } from '../../../pdf/firstPage.ts';
import { loadRecord } from '../common/settingsWindow.ts';
import {
  areaInside,
  areasOfMarks,
  copiesFor,
  fitsInto,
  type KnownSizes,
  knownSizes,
  nextFolderName,
  placedCopies,
  type Size,
  type StickerPdf,
} from './stickerSheetRules.ts';

/** A sheet full of copies of one sticker, as a PDF in the output folder. */
export interface StickerSheet extends KnownSizes {
  readonly pdfPath: string;
  readonly sheet: Size;
  readonly copies: number;
  /** Of one copy. */
  readonly size: Size;
}

/** What the user must read when there is no sheet. */
export class NoStickerSheet extends Error {}

/** The PDF of a web order is finished: it is placed as it is. */
export function isFinished({ origin, nestUnit }: StickerForSheet): boolean {
  return origin === 'web' || nestUnit === 'sheet';
}

/** Fills a sheet with the sticker, at the size of its die-cut when it has been given one. */
export async function makeStickerSheet(sticker: StickerForSheet, dieCut?: Size): Promise<StickerSheet> {
  const record = await loadRecord('sticker_sheet_nesting_options');
  // Records of earlier versions may lack the round marks, which were smaller then.
  const options = valuesInUse(stickerSheetFields, { registerMark: 5, ...record });
  const pdf = await lookInto(sticker, dieCut);
  const copies = await pack(pdf, options);
  if (!record?.outputPath) throw new NoStickerSheet(t('stickerSheetNest.outputPathMissing'));

  const sheet = { w: options.width, h: options.height };
  const answer = await window.qk.invoke('sheet:createNestPdf', {
    items: placedCopies(copies, pdf, options),
    outputDir: await nextFolder(record.outputPath),
    outputFileName: 'nested.pdf',
    sheetW: sheet.w,
    sheetH: sheet.h,
    outputProfile: 'stickerSheet',
    registerMark: registerMarkOf(options),
    isFinished: isFinished(sticker),
    whiteUnder: isFinished(sticker) ? { enabled: false } : whiteUnderOf(options, record.whiteUnderSpotName),
  });
  if (!answer.ok) {
    const error = answer.error ? translateFailReason(answer.error) : t('stickerSheetNest.unknownError');
    throw new NoStickerSheet(t('stickerSheetNest.pdfCreateFailed', { error }));
  }
  const ticket = await readTicket(sticker.folderPath);
  // A new die-cut comes with a new kiss cut.
  const kissCutOffset = dieCut ? options.kissCutOffset : ticket.kissCutOffset;
  const known = knownSizes({ ...ticket, kissCutOffset: options.kissCutEnabled ? kissCutOffset : null }, pdf.size);
  return { pdfPath: answer.output, sheet, copies: copies.length, size: pdf.size, ...known };
}

async function lookInto({ uuid, folderPath: folder }: StickerForSheet, dieCut?: Size): Promise<StickerPdf> {
  const file = dieCut ? 'resized.pdf' : 'original.pdf';
  // The sticker may have been given another die-cut under the same name.
  const address = `${localFileAddress(joinPath(folder, file))}?t=${Date.now()}`;
  const { widthMm, heightMm, pageCount } = await measurePdf({ url: address });
  const size = dieCut ?? { w: widthMm, h: heightMm };
  if (!(size.w > 0 && size.h > 0)) throw new NoStickerSheet(t('stickerSheetNest.pdfSizeExtractFailed'));
  return { uuid, folder, file, size, pageCount };
}

async function pack(pdf: StickerPdf, options: StickerSheetOptions) {
  const area = areaInside(options);
  if (area.w <= 0 || area.h <= 0) throw new NoStickerSheet(t('stickerSheetNest.marginExceedsSheet'));
  const { pages } = await window.qk.invoke('sheet:nestBoxes', {
    boxes: copiesFor(area, options.gap, pdf),
    sheetW: area.w,
    sheetH: area.h,
    options: {
      padding: options.gap,
      margin: 0,
      rotate: true,
      sort: false,
      mostSheets: 1,
      taken: areasOfMarks(options),
    },
  });
  const [first = []] = pages;
  if (first.length === 0) {
    const isTooLarge = !fitsInto(area, pdf.size);
    throw new NoStickerSheet(t(isTooLarge ? 'stickerSheetNest.noPlacement' : 'stickerSheetNest.noPlacementForMarks'));
  }
  return first;
}

async function nextFolder(outputPath: string): Promise<string> {
  const today = joinPath(outputPath, ...folderOfToday());
  await window.qk.invoke('fs:mkdir', today, { recursive: true });
  const names = await window.qk.invoke('fs:readDir', today).catch(() => []);
  return joinPath(today, nextFolderName(names));
}

function registerMarkOf(options: StickerSheetOptions): RegisterMark {
  if (!options.registerMarkEnabled) return { enabled: false };
  return {
    enabled: true,
    type: options.registerMarkType,
    diameter: options.registerMark,
    margin: options.registerMarkMargin,
    lLength: options.regMarkLLength,
    lLineWidth: options.regMarkLLineWidth,
    lMargin: options.regMarkLMargin,
    positions: CORNER_MARKS,
  };
}

/** The ink is called what the record says, also where the settings window offers no such name any more. */
function whiteUnderOf(options: StickerSheetOptions, inkName = ''): WhiteUnder {
  if (!options.whiteUnderEnabled) return { enabled: false };
  return {
    enabled: true,
    size: options.whiteUnderSize || stickerSheetFields.whiteUnderSize.default,
    spotName: inkName || 'Spot1',
    overprint: options.whiteUnderOverprint,
  };
}

/** Without a ticket the sheet is made all the same; only the sizes of the sticker's lines are not known. */
async function readTicket(folder: string): Promise<Partial<JobTicket>> {
  try {
    return JSON.parse((await window.qk.invoke('fs:readFile', joinPath(folder, 'ticket.json'), 'utf8')) ?? '{}');
  } catch (error) {
    console.warn('[Sticker sheet] The ticket could not be read:', error);
    return {};
  }
}
