import type { SettingsKey } from '../../shared/settingsRecords.ts';
import { serviceRegistry } from '../base/ServiceRegistry.ts';

/**
 * Null for a record that was never saved. A damaged one is empty; it is set aside when a new one is saved. One that can't
 * be read now fails: it may be whole.
 */
export async function loadRecord(key: SettingsKey): Promise<object | null> {
  try {
    return await settingsService().loadSettings(key);
  } catch (error) {
    if ((error as Error).cause instanceof SyntaxError) return {};
    throw error;
  }
}

export function settingsService() {
  const service = serviceRegistry.get('settings');
  if (!service) throw new Error('There are no settings yet');
  return service;
}
