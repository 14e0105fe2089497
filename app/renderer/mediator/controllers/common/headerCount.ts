import type { QueuedPartRow } from '../../../../shared/jobs.ts';
import { t } from '../../../i18nRenderer.ts';
import { html, type Markup } from '../../../widgets/markup.ts';

export interface PartCounts {
  readonly waiting: number;
  readonly processing?: number;
  /** Pictures that are no parts yet. */
  readonly preparing?: number;
  readonly failed?: number;
}

export function countParts(parts: readonly QueuedPartRow[]): PartCounts {
  const waiting = parts.filter(({ verify_status }) => verify_status !== 'fail');
  const processing = waiting.filter(({ ready }) => ready === false).length;
  return { waiting: waiting.length, processing, failed: parts.length - waiting.length };
}

/** What the head of a part list says of its parts. */
export function headerCount({ waiting, processing = 0, preparing = 0, failed = 0 }: PartCounts): Markup {
  return html`${processing + preparing > 0 && html`<i class="ring"></i>`}${t('thumb.waiting')}: <b>${waiting}</b>${
    preparing > 0 && html`&nbsp;&nbsp;${t('thumb.preparing')}: <b>${preparing}</b>`
  }${failed > 0 && html`&nbsp;&nbsp;${t('thumb.failed')}: <b class="bad">${failed}</b>`}`;
}
