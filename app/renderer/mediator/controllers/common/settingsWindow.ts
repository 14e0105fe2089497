/** What the settings windows of all screens do alike. */
import type { SettingsKey, SettingsRecords } from '../../../../shared/settingsRecords.ts';
import { showToast } from '../../../widgets/toast.ts';

/** For one letter. */
const READING_MS = 80;

export async function loadRecord<K extends SettingsKey>(key: K): Promise<SettingsRecords[K] | null> {
  return (await window.qk.invoke('settings:load', key)) as SettingsRecords[K] | null;
}

export async function saveRecord<K extends SettingsKey>(key: K, record: SettingsRecords[K]): Promise<void> {
  const { success } = await window.qk.invoke('settings:save', key, record);
  if (!success) throw new Error(`${key} was refused`);
}

/** One line beside the settings window. Long ones stay until they can have been read. */
export function notify(message: string, kind: 'success' | 'error' = 'success'): void {
  showToast(message, kind, Math.max(3000, message.length * READING_MS)).classList.add('settings-notification');
}
