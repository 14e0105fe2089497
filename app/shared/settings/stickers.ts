import type { TextKey } from '../i18n/i18n.ts';
import {
  always,
  type Control,
  choice,
  flag,
  type MeasureOptions,
  measure,
  number,
  text,
  type ValuesOf,
} from './fields.ts';

/** The settings of the two sticker products; lengths in millimetres. What has no control is carried from save to save. */

const length = (place: string, label: TextKey, step = '0.5'): Control => ({ place, label, min: '0', step });

/** For labels that name no unit. */
const millimetres = (place: string, label: TextKey): Control => ({ ...length(place, label), unit: 'mm' });

/** Between stickers, at the sheet's edges, and of the marks there: below 0, something would lie beside the sheet. */
const room = (usual: number, options: MeasureOptions = {}) => measure(usual, { ...options, least: 0 });

const sheet = {
  width: number(600, { whole: true, noZero: 'ever' }),
  height: number(400, { whole: true, noZero: 'ever' }),
  /** Fetch the files of web orders into the hot folder. */
  autoDownloadPdf: flag(false, { place: 'general', label: 'settings.autoDownloadPdf' }),
};

const registerMarks = {
  registerMarkEnabled: flag(true),
  registerMarkType: choice(['L', 'circle'], 'L'),
  /** Diameter. */
  registerMark: room(10, { emptied: 5, control: millimetres('circleMarks', 'settings.registerMark') }),
  registerMark2: room(0),
  registerMarkMargin: room(2.5, { control: millimetres('circleMarks', 'settings.registerMarkMargin') }),
  regMarkLLength: room(20, { control: length('lineMarks', 'stickerSheetSettings.regMarkLLength') }),
  regMarkLLineWidth: room(1, { control: length('lineMarks', 'stickerSheetSettings.regMarkLLineWidth', '0.1') }),
  regMarkLMargin: room(15, { control: length('lineMarks', 'stickerSheetSettings.regMarkLMargin') }),
  whiteUnderEnabled: flag(false),
  whiteUnderSize: room(7),
  whiteUnderSpotName: choice(['RDG_WHITE', 'White'], 'RDG_WHITE'),
  whiteUnderOverprint: flag(true),
};

/** Their names and their output mode stand in `stickerCutNames.ts`. */
const cutLines = {
  cutlineWidth: always(0.1),
  /** From the picture's edge. */
  cutlineOffset: measure(3, { control: length('dieCut', 'stickerSettings.dieCutOffset') }),
  kissCutEnabled: flag(false),
  kissCutWidth: always(0.1),
  kissCutOffset: measure(2, { control: length('kissCut', 'stickerSettings.kissCutOffset') }),
  spotColorEnabled: always(true),
};

export const dieCutFields = {
  ...sheet,
  /** The sticker's longer side. */
  targetSizeMm: measure(120, {
    control: { place: 'sheet', label: 'stickerSettings.stickerSize', min: '1', step: '1' },
  }),
  gap: room(2, { control: { place: 'sheet', label: 'stickerSettings.gap', step: '0.1' } }),
  /** Degrees that are tried, separated by commas. */
  nfpRotations: choice(['0', '0,180', '0,90,180,270'], '0,90,180,270', {
    place: 'sheet',
    label: 'stickerSettings.rotation',
    choices: {
      '0': 'stickerSettings.rotationNone',
      '0,180': 'stickerSettings.rotation180',
      '0,90,180,270': 'stickerSettings.rotation90',
    },
  }),
  binPadding: room(5, { control: length('sheet', 'stickerSettings.binPadding') }),
  skipNestingConfirm: flag(false, { place: 'general', label: 'settings.autoOpenIllustrator' }),
  ...registerMarks,
  /** The cut-line layers of finished sticker PDFs, as earlier versions let the user name them. */
  cutline1: text(''),
  cutline2: text(''),
  cutline3: text(''),
  ...cutLines,
  /** Takes as much off the picture's edge. */
  maskOffset: measure(0.01, { control: length('picture', 'stickerSettings.maskShrink', '0.01') }),
  /** Per cent. */
  spotC: always(100),
  spotM: always(0),
  spotY: always(0),
  spotK: always(0),
  kissCutSpotC: always(0),
  kissCutSpotM: always(100),
  kissCutSpotY: always(0),
  kissCutSpotK: always(0),
  rembgModel: choice(['u2netp', 'u2net', 'isnet-general-use', 'birefnet-general-lite', 'birefnet-general'], 'u2netp'),
  borderEnabled: flag(false),
  borderType: choice(['rectangle', 'rounded_rect', 'circle'], 'rectangle'),
  borderMargin: measure(3),
  borderRadius: measure(3),
};

export const stickerSheetFields = {
  ...sheet,
  marginLeft: room(5),
  marginRight: room(5),
  marginTop: room(5),
  marginBottom: room(5),
  gap: room(2, { control: length('gap', 'stickerSheetSettings.gap', '0.1') }),
  ...cutLines,
  ...registerMarks,
};

export type DieCutOptions = ValuesOf<typeof dieCutFields>;
export type StickerSheetOptions = ValuesOf<typeof stickerSheetFields>;
