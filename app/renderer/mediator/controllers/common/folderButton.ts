import { t } from '../../../i18nRenderer.ts';
import { showFailure } from '../../../widgets/message.ts';

/** A button that asks for a folder and writes it into a field. */
export function letFolderBeChosen(buttonId: string, fieldId: string): void {
  document.getElementById(buttonId)!.addEventListener('click', async () => {
    try {
      const folder = await window.qk.invoke('fs:openDialog');
      if (folder) (document.getElementById(fieldId) as HTMLInputElement).value = folder;
    } catch (error) {
      showFailure(t('settings.browsePath'), error);
    }
  });
}
