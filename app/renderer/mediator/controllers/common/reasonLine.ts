import { translateFailReason } from '../../../../shared/failReasons.ts';
import type { QueuedPartRow } from '../../../../shared/jobs.ts';
import { html, type Markup } from '../../../widgets/markup.ts';

/** Why a part of the list cannot be nested. */
export function reasonLine({ fail_reason }: Pick<QueuedPartRow, 'fail_reason'>): Markup {
  const reason = translateFailReason(fail_reason);
  return html`<span class="cut reason" title="${reason}">${reason}</span>`;
}
