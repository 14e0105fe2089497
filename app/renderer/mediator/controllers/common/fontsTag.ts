import { t } from '../../../i18nRenderer.ts';
import { html, type Markup } from '../../../widgets/markup.ts';

/** The press would replace these fonts by others. */
export function fontsTag(missing: readonly string[] | undefined): Markup | false {
  if (!missing) return false;
  const title = t('thumb.fontsMissingTitle', { fonts: missing.join(', ') });
  return html`<span class="tag warn" title="${title}">${t('thumb.fontsMissing')}</span>`;
}
