import type { CutWarning } from '../../../../shared/engineCommands.ts';
import type { NestingResult, QkOutput } from '../../../../shared/nest/nestingResult.ts';
import { type TextKey, t } from '../../../i18nRenderer.ts';
import { firstNames } from '../../../widgets/firstNames.ts';

const MEGABYTE = 1024 * 1024;

export interface Figures {
  readonly parts: string;
  readonly seconds: string;
  readonly sheet: string;
  readonly megabytes: string;
  readonly fillRate: string;
}

/** `defaultSheet`: the size that counts when the result tells none. */
export function figuresOf(result: Partial<NestingResult>, defaultSheet: { width: number; height: number }): Figures {
  const { totalParts, durationMs, binWidth, binHeight, nestedPdfSize, nestingYield } = result;
  return {
    parts: String(totalParts || 0),
    seconds: String(Math.round((durationMs || 0) / 1000)),
    sheet: `${binWidth || defaultSheet.width} x ${binHeight || defaultSheet.height}`,
    megabytes: ((nestedPdfSize || 0) / MEGABYTE).toFixed(1),
    fillRate: (typeof nestingYield === 'number' ? nestingYield : 0).toFixed(1),
  };
}

/** Small cut files keep a second decimal, so that none shows as 0.0. */
export function megabytesOf(bytes: number): string {
  const megabytes = (Number(bytes) || 0) / MEGABYTE;
  return megabytes.toFixed(megabytes > 0 && megabytes < 0.1 ? 2 : 1);
}

const NAMED_PARTS = 5;

/** What to know before the sheet is accepted. */
export function resultWarnings(result: Pick<NestingResult, 'leftOver' | 'missingFonts' | 'lacksCutInk'>): string[] {
  const fonts = result.missingFonts.join(', ');
  return [
    ...leftOverTexts(result),
    ...(fonts ? [t('thumb.fontsMissingTitle', { fonts })] : []),
    ...(result.lacksCutInk ? [t('nest.lacksCutInk')] : []),
  ];
}

/** How many copies the sheet does not hold, and which parts no sheet of this size ever will. */
function leftOverTexts({ leftOver }: Pick<NestingResult, 'leftOver'>): string[] {
  if (leftOver.length === 0) return [];
  const count = leftOver.reduce((sum, { copies }) => sum + copies, 0);
  const tooLarge = leftOver.filter(({ isTooLarge }) => isTooLarge).map(({ fileName }) => fileName);
  const names = firstNames(tooLarge, NAMED_PARTS);
  return [t('nest.leftOver', { count }), ...(names ? [t('nest.tooLarge', { names })] : [])];
}

const WARNING_TEXTS: Readonly<Record<string, TextKey>> = {
  cut_width_zero: 'nest.cutWarnWidthZero',
  cut_width_over: 'nest.cutWarnWidthOver',
  cut_near_duplicate: 'nest.cutWarnNearDuplicate',
  cut_order_excluded: 'nest.cutWarnOrderExcluded',
  cut_mark_color_conflict: 'nest.cutWarnMarkConflict',
};

export function warningTexts({ warnings }: Pick<QkOutput, 'warnings'>): string[] {
  return (warnings ?? []).flatMap(({ code, count, max_mm }: CutWarning) => {
    const key = WARNING_TEXTS[code];
    return key ? t(key, { count: count ?? 0, max: max_mm ?? '' }) : [];
  });
}
