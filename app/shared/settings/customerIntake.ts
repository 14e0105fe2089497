import { choice, type Field, flag, folder, text, type ValuesOf } from './fields.ts';

const levels = ['info', 'caution', 'off'] as const;

/**
 * What happens to customers' files. The output profile stands beside these fields, as in every record that has one.
 * Several writers share the record: each changes its own fields in it and leaves the others as they are.
 */
export const customerIntakeFields = {
  /** Below it lie the customers' folders. */
  savePath: folder(),
  /** Whose name and number an order's folders and files carry. */
  nameBasis: choice(['buyer', 'recipient'], 'buyer'),
  /** The customer's name before that of the file, or behind it. */
  nameOrder: choice(['prefix', 'suffix'], 'prefix'),
  unzip: flag(true),

  /** Where originals and files with problems go, once a fixed copy is there. */
  originalsMode: choice(['keep', 'separate', 'discard'], 'keep'),
  /** Discarded originals are held for some days. */
  discardRetention: flag(true),
  discardRetentionDays: {
    default: 7,
    read: (stored) => retentionDays(stored),
    parse: (typed) => retentionDays(typed),
  } satisfies Field<number> as Field<number>,

  inspect: flag(true),
  /** What it counts for when a file's pages are not what the order says. */
  orderPaperLevel: choice(levels, 'info'),
  pageSizeMixLevel: choice(levels, 'info'),

  structurefix: flag(true),
  /** Printer's marks on a layer of their own become part of the page. */
  cropmarks: flag(false),
  annotsFlatten: flag(true),
  type3Outline: flag(true),
  hiddenLayerRemove: flag(true),
  fontfix: flag(true),
  spot2cmyk: flag(true),
  type3Rgb: flag(true),

  /** Empty: no print copies are made. */
  printCopyPath: folder(),
  /** Print copies get pages of a standard size. */
  printNormalize: flag(false),
  imposeSend: flag(false),
  imposePath: folder(),
  /** For files of which no product is known. */
  imposeDefaultKind: choice(['none', 'perfect', 'saddle', 'spring', 'single'], 'none'),

  /** Copies whose text is outlines. */
  outlineCopy: flag(false),
  /** They go to a folder of their own. Null in a record that is older than the choice: `outlineSeparateOf` reads it. */
  outlineSeparate: {
    default: null,
    read: (stored) => (typeof stored === 'boolean' ? stored : null),
    parse: Boolean,
  } satisfies Field<boolean | null> as Field<boolean | null>,
  outlinePath: folder(),
  /** Threads that compare pages, 1 to 6. No window shows it: it is for a computer that can't bear what is usual. */
  outlineGateWorkers: {
    default: 'auto',
    read: (stored) => gateWorkers(stored),
    parse: (typed) => gateWorkers(typed),
  } satisfies Field<'auto' | number> as Field<'auto' | number>,

  /** A cover sheet for each customer's folder. */
  doubira: flag(false),
  /** Of files put in by hand; kept from the first time on, whatever language comes later. */
  directFolderName: text(''),
};

export type CustomerIntakeSettings = ValuesOf<typeof customerIntakeFields>;

function retentionDays(value: unknown): number {
  const given = value === '' || value == null ? Number.NaN : Number(value);
  return Number.isNaN(given) ? 7 : Math.min(30, Math.max(1, Math.round(given)));
}

function gateWorkers(value: unknown): 'auto' | number {
  const isGiven = typeof value === 'number' || (typeof value === 'string' && value.trim() !== '');
  const threads = isGiven ? Number(value) : Number.NaN;
  return Number.isInteger(threads) && threads >= 1 && threads <= 6 ? threads : 'auto';
}
