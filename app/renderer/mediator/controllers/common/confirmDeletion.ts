import { t } from '../../../i18nRenderer.ts';
import { confirm } from '../../../widgets/confirm.ts';

/** Asks before so many parts are deleted. */
export function confirmDeletion(count: number): Promise<boolean> {
  return confirm({
    id: 'deleteConfirmOverlay',
    message: count === 1 ? t('thumb.deleteConfirmSingle') : t('thumb.deleteConfirmMulti', { count }),
    yes: t('thumb.deleteYes'),
    no: t('thumb.deleteNo'),
    yesId: 'deleteConfirmYes',
    noId: 'deleteConfirmNo',
    danger: true,
  });
}
