import { translateFailReason } from '../../../../shared/failReasons.ts';
import type { QueuedPartRow } from '../../../../shared/jobs.ts';
import { t } from '../../../i18nRenderer.ts';
import { html, type Markup } from '../../../widgets/markup.ts';

/** Why a part of the list cannot be nested. */
export function reasonLine({ fail_reason }: Pick<QueuedPartRow, 'fail_reason'>): Markup {
  const reason = translateFailReason(fail_reason);
  return html`<span class="cut reason" title="${reason}">${reason}</span>`;
}

export function deleteButton(): Markup {
  return html`<button type="button" tabindex="-1" class="icon-btn sm danger sign ic-close" title="${t('thumb.delete')}" aria-label="${t('thumb.delete')}">✕</button>`;
}

/** Takes the place of the rows. */
export function nothingToShow(text = t('thumb.emptyHint')): Markup {
  return html`<div class="empty"><i class="ic ic-filein l"></i><span>${text}</span></div>`;
}

/** Stands there until the first list arrives. */
export function listIsLoading(): Markup {
  return html`<p class="hint" data-i18n="thumb.loading">${t('thumb.loading')}</p>`;
}
