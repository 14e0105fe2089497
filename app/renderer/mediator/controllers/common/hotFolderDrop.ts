import type { HotFolderProduct } from '../../../../shared/channels.ts';
import { t } from '../../../i18nRenderer.ts';

export type DropOutcome = { readonly copied: number } | { readonly failure: string };

/** Has files copied into the hot folder of a product. When none arrives there, it answers why, for the user. */
export async function copyIntoHotFolder(paths: string[], productType: HotFolderProduct): Promise<DropOutcome> {
  try {
    const answer = await window.qk.invoke('hotfolder:dropFiles', paths, { productType });
    const copied = answer.success ? answer.results.filter(({ success }) => success).length : 0;
    if (copied > 0) return { copied };
    return { failure: (!answer.success && answer.error) || t('thumb.fileCopyFailed') };
  } catch (error) {
    console.error('[Part list] The files could not be copied:', error);
    return { failure: t('thumb.fileCopyError') };
  }
}
