import { choice, type Field, flag, number, text, type ValuesOf } from './fields.ts';

const millimetres = { unit: 'mm', min: '0', step: '0.5' } as const;

/** The settings of free-form nesting that stand on their own; lengths in millimetres. */
export const freeformFields = {
  width: number(600, { whole: true, noZero: 'ever' }),
  height: number(400, { whole: true, noZero: 'ever' }),
  /** Degrees that are tried, separated by commas. */
  nfpRotations: choice(['0', '0,180', '0,90,180,270'], '0,180', {
    place: 'sheet',
    label: 'settings.rotation',
    choices: {
      '0': 'settings.rotationNone',
      '0,180': 'settings.rotation180',
      '0,90,180,270': 'settings.rotation90',
    },
  }),
  gap: number(2, { noZero: 'typed', control: { place: 'sheet', label: 'settings.gap', unit: 'mm', step: '0.1' } }),
  binPadding: number(5, {
    noZero: 'typed',
    control: { place: 'sheet', label: 'settings.binPadding', ...millimetres },
  }),
  /** Fetch the files of web orders into the hot folder. */
  autoDownloadPdf: flag(false, { place: 'general', label: 'settings.autoDownloadPdf' }),
  skipNestingConfirm: flag(false, { place: 'general', label: 'settings.autoOpenIllustrator' }),

  registerMarkEnabled: flag(true),
  registerMark: number(5, { control: { place: 'marks', label: 'settings.registerMark', ...millimetres } }),
  registerMark2: number(0, { control: { place: 'marks', label: 'settings.registerMark2', ...millimetres } }),
  registerMarkMargin: number(2.5, {
    control: { place: 'marks', label: 'settings.registerMarkMargin', ...millimetres },
  }),
  whiteUnderEnabled: flag(false),
  whiteUnderSize: number(7, { control: { place: 'white', label: 'settings.whiteUnderSize', ...millimetres } }),
  whiteUnderSpotName: text('Spot1', { place: 'white', label: 'settings.whiteUnderSpotName' }),
  whiteUnderOverprint: flag(true, { place: 'white', label: 'settings.whiteUnderOverprint' }),

  /** 'qk': a print PDF and a cut PDF for the laser, in place of one PDF with the cut lines as they came. */
  cutMode: choice(['original', 'qk'], 'original'),
  /** Lines of the cut PDF: 0.01 mm, `cutWidthMm`, or as the part's PDF has them. */
  cutWidthMode: choice(['hairline', 'custom', 'original'], 'hairline'),
  cutWidthMm: number(0.01, { noZero: 'ever' }),
  /** Register marks in the cut PDF; 'trotec': black, filled. */
  cutPdfMarkMode: choice(['none', 'outline', 'trotec'], 'none'),

  /** 'auto': file names say how many copies are wanted. What an older record says besides chooses nothing. */
  qtyRule: {
    default: 'none',
    read: (stored) => (stored as 'none' | 'auto' | undefined) ?? 'none',
    parse: (chosen) => (chosen === 'auto' ? 'auto' : 'none'),
  } satisfies Field<'none' | 'auto'> as Field<'none' | 'auto'>,
  qtyDelimiter: {
    default: '_',
    read: (stored) => String(stored ?? '_'),
    parse: (typed) => String(typed) || '_',
  } satisfies Field<string> as Field<string>,
  /** Of the quantity among the parts of the name, counted from 1. */
  qtyPosition: number(4, { whole: true, noZero: 'typed' }),
};

export type FreeformOptions = ValuesOf<typeof freeformFields>;
