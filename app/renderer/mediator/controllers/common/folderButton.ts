import { t } from '../../../i18nRenderer.ts';
import { showFailure } from '../../../widgets/message.ts';

/** A button that asks for a folder and writes it into a field, as if the user had typed it. */
export function letFolderBeChosen(buttonId: string, fieldId: string): void {
  document.getElementById(buttonId)!.addEventListener('click', async () => {
    const field = document.getElementById(fieldId) as HTMLInputElement;
    try {
      const folder = await window.qk.invoke('fs:openDialog', titleOf(field));
      if (!folder) return;
      field.value = folder;
      field.dispatchEvent(new Event('input', { bubbles: true }));
    } catch (error) {
      showFailure(t('settings.browsePath'), error);
    }
  });
}

/** What the dialog asks for. */
function titleOf({ labels, placeholder }: HTMLInputElement): string {
  return labels?.[0]?.textContent?.trim() || placeholder;
}
