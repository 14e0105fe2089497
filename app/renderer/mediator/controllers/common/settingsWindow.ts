/** What the settings windows of all screens do alike. */
import type { SettingsKey, SettingsRecords } from '../../../../shared/settingsRecords.ts';
import { showToast } from '../../../widgets/toast.ts';

/** For one letter. */
const READING_MS = 80;

export async function loadRecord<K extends SettingsKey>(key: K): Promise<SettingsRecords[K] | null> {
  return (await window.qk.invoke('settings:load', key)) as SettingsRecords[K] | null;
}

/** For a record beside the main one of a form: unreadable, it must not keep that from being shown, which saving replaces. */
export async function loadIfReadable<K extends SettingsKey>(key: K): Promise<SettingsRecords[K] | null> {
  return loadRecord(key).catch((error: unknown) => {
    console.warn('[Settings] Not read:', error);
    return null;
  });
}

export async function saveRecord<K extends SettingsKey>(key: K, record: SettingsRecords[K]): Promise<void> {
  const answer = await window.qk.invoke('settings:save', key, record);
  if (!answer.success) throw new RefusedSetting(answer.reason);
}

/** Its message is for the user. */
class RefusedSetting extends Error {}

export function whyNotSaved(error: unknown, otherwise: string): string {
  console.error('[Settings] Not saved:', error);
  return error instanceof RefusedSetting ? error.message : otherwise;
}

/** One line beside the settings window. Long ones stay until they can have been read. */
export function notify(message: string, kind: 'success' | 'error' = 'success'): void {
  showToast(message, kind, Math.max(3000, message.length * READING_MS)).classList.add('settings-notification');
}
