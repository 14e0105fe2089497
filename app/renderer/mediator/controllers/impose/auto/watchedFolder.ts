/*
 * Settles, before the settings are saved, whether the chosen folder may be watched. A usable
 * folder passes without a word, an unusable path is refused with a notice, and the doubtful cases
 * are put to the user.
 */
import { t } from '../../../../i18nRenderer.ts';
import { showNotice } from '../../../../widgets/toast.ts';
import { askAboutPath } from '../../common/folderQuestion.ts';

/** Whether a folder is to be watched. One that is missing or out of reach may be, if the user says so. */
export async function mayBeWatched(path: string): Promise<boolean> {
  // A call that fails becomes null and ends in the default branch, the same question as for a
  // folder out of reach.
  const found = await window.qk.invoke('impose:auto:checkFolder', path).catch(() => null);
  const [save, cancel] = [t('impose.auto.saveAnyway'), t('impose.auto.cancel')];
  switch (found?.status) {
    case 'ok':
      return true;
    case 'not_dir':
    case 'not_absolute':
      showNotice(t('impose.auto.folderBad'));
      return false;
    case 'missing': {
      const title = t('impose.auto.folderMissingTitle');
      const body = t('impose.auto.folderMissingBody');
      const answers = { save, create: t('impose.auto.folderCreate') };
      const answer = await askAboutPath({ title, path, body, answers, cancel });
      // Only these two answers can lead to true; cancelling gives false, and the view then saves
      // nothing.
      return answer === 'create' ? create(path) : answer === 'save';
    }
    default: {
      const title = t('impose.auto.folderUnreachableTitle');
      const body = t('impose.auto.folderUnreachableBody');
      return (await askAboutPath({ title, path, body, answers: { save }, cancel })) === 'save';
    }
  }
}

/**
 * Gives true only once the folder is made, so a failure also stops the save.
 */
async function create(path: string): Promise<boolean> {
  const made = await window.qk.invoke('impose:auto:createFolder', path).catch(() => null);
  if (made?.status !== 'ok') showNotice(t('impose.auto.folderCreateFailed'));
  return made?.status === 'ok';
}
