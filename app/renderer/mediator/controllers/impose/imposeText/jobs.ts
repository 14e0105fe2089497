/*
 * Turns job records and values of loose type into short display texts through translation keys. A
 * job's status picks both its badge colour and its wording, with a stopped job also naming its
 * first stop code. The helpers for kinds, sizes, reasons and times take unknown input and give an
 * empty text or the raw code where nothing can be named.
 */
import type { ImposeJobSummary, ImposeSource, WatcherStatus } from '../../../../../shared/impose/imposeJobs.ts';
import { t, textOfCode } from '../../../../i18nRenderer.ts';
import { countIn, sizeText } from './numbers.ts';
import { namedSize } from './sizes.ts';

export type BadgeClass = 'idle' | 'run' | 'warn' | 'ready' | 'stop' | 'done';

const BADGES = {
  queued: 'idle',
  running: 'run',
  review: 'warn',
  ready: 'ready',
  stopped: 'stop',
  done: 'done',
  failed: 'stop',
  held: 'idle',
} as const satisfies Record<ImposeJobSummary['status'], BadgeClass>;

export function statusBadge(job: ImposeJobSummary): { cls: BadgeClass; text: string } {
  return { cls: BADGES[job.status], text: statusText(job) };
}

/**
 * `count` is the number of pages or items in `counts.review`, handed over for every status but
 * 'stopped'.
 */
function statusText({ status, counts, stopCodes }: ImposeJobSummary): string {
  if (status !== 'stopped') return t(`impose.status.${status}`, { count: counts.review });
  // Only the first stop code is told; an empty list counts as 'mixed'.
  const [code = 'mixed'] = stopCodes;
  // All codes that begin with 'mixed' share one short text, so 'mixed_smaller' is looked up as
  // 'mixed'.
  const reason = textOfCode(`impose.stopShort.${code.startsWith('mixed') ? 'mixed' : code}`, code);
  return t('impose.status.stoppedWith', { reason });
}

/** Of a watched folder; a kind without a name keeps its own. */
export function autoKindName(kind: unknown): string {
  return kind ? textOfCode(`impose.auto.kind.${kind}`, String(kind)) : '';
}

/** "A5", "A4 landscape" or "148×210mm"; nothing where the size is not known. */
export function autoSizeName(found: Readonly<Record<string, unknown>> | null | undefined): string {
  // Unknown sides become 0, which the last line needs to leave the size out.
  const [w, h] = [countIn(found?.['w']), countIn(found?.['h'])];
  if (found?.['size']) return namedSize(String(found['size']), { w, h });
  return w > 0 && h > 0 ? `${sizeText(w, h)}mm` : '';
}

export function sourceName(source: ImposeSource): string {
  return t(`impose.source.${source}`);
}

export function watchStatusText(status: WatcherStatus): string {
  return t(`impose.auto.status.${status}`);
}

/** What keeps a job from being exported. */
export function exportReasonText(reason: unknown): string {
  return textOfCode(`impose.export.reason.${reason}`, String(reason));
}

/** "3/7 09:05", by the clock of this computer. */
export function whenText(iso: unknown): string {
  // `new Date(null)` would be a valid date in 1970, so whatever is not a string is turned into an
  // invalid date.
  const time = new Date(typeof iso === 'string' ? iso : Number.NaN);
  if (Number.isNaN(time.getTime())) return '';
  const [hours, minutes] = [time.getHours(), time.getMinutes()].map((part) => String(part).padStart(2, '0'));
  return `${time.getMonth() + 1}/${time.getDate()} ${hours}:${minutes}`;
}
