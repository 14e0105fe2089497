import { translateFailReason } from '../../../../shared/failReasons.ts';
import { type TextKey, t } from '../../../../shared/i18n/i18n.ts';
import type { QueuedPartRow } from '../../../../shared/jobs.ts';
import type { StickerProgress } from '../../../../shared/mediator/events.ts';

/** Die-cut stickers are nested by their outline; of one sticker, copies fill a whole sheet. */
export type StickerTab = 'diecut' | 'sheet';

/** From this resolution on a picture prints well enough to say nothing. */
const SUFFICIENT_DPI = 300;

/** A web order is for one of the two tabs, all other parts are for both. */
export function belongsTo(tab: StickerTab, { origin, order }: QueuedPartRow): boolean {
  const unit = origin === 'web' && order?.nest_unit;
  return !unit || (unit === 'sheet') === (tab === 'sheet');
}

/** What the list says of a picture with too few pixels for its size; the empty text when they suffice. */
export function resolutionWarning({ verify_status, fail_reason }: QueuedPartRow): string {
  if (verify_status !== 'dpi_warning') return '';
  if (!fail_reason) return t('thumb.lowResolution');
  const [, dpi, recommended] = /(\d+(?:\.\d+)?)\s*dpi(?:.*권장\s*(\d+))?/i.exec(fail_reason) ?? [];
  if (Number(dpi) > SUFFICIENT_DPI) return '';
  // The picture was judged by the resolution for which it is prepared, which is higher.
  return recommended ? t('thumb.resolution', { dpi, recommended: SUFFICIENT_DPI }) : translateFailReason(fail_reason);
}

/** Key and values of the text for a step on the way from picture to sticker. */
export function progressText(
  step: Exclude<StickerProgress, { status: 'complete' }>,
): [key: TextKey, values?: { done: number; total: number }] {
  if (step.status === 'start') return ['sticker.rembgStart'];
  const { rembgDone, cutlineDone, total } = step;
  if (rembgDone >= total) return ['sticker.cutlineProgress', { done: cutlineDone, total }];
  if (cutlineDone > 0) return ['sticker.rembgCutline', { done: cutlineDone, total }];
  return ['sticker.rembgProgress', { done: rembgDone, total }];
}
