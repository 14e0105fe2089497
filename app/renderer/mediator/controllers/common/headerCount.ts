import { t } from '../../../i18nRenderer.ts';
import { html, type Markup } from '../../../widgets/markup.ts';

export interface PartCounts {
  readonly waiting: number;
  readonly processing?: number;
  readonly failed?: number;
}

/** What the head of a part list says of its parts. */
export function headerCount({ waiting, processing = 0, failed = 0 }: PartCounts): Markup {
  return html`${processing > 0 && html`<i class="ring"></i>`}${t('thumb.waiting')}: <b>${waiting}</b>${
    failed > 0 && html`&nbsp;&nbsp;${t('thumb.failed')}: <b class="bad">${failed}</b>`
  }`;
}
