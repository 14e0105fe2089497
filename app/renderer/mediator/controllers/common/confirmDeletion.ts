import { t } from '../../../i18nRenderer.ts';
import { confirm } from '../../../widgets/confirm.ts';

/** Asks before so many parts are deleted. */
export async function confirmDeletion(count: number): Promise<boolean> {
  const isConfirmed = await confirm({
    id: 'deleteConfirmOverlay',
    message: count === 1 ? t('thumb.deleteConfirmSingle') : t('thumb.deleteConfirmMulti', { count }),
    yes: t('thumb.deleteYes'),
    no: t('thumb.deleteNo'),
    yesId: 'deleteConfirmYes',
    noId: 'deleteConfirmNo',
    danger: true,
  });
  // The row where the question began may have been drawn anew under it: then the list's own stop takes the focus.
  if (document.activeElement === document.body) {
    document.querySelector<HTMLElement>('.thumb-item[tabindex="0"]')?.focus();
  }
  return isConfirmed;
}
