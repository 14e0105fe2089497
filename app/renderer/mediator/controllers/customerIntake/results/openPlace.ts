import type { IntakeFileRow } from './fileRows.ts';
import { type Place, placesOf } from './resultRow.ts';

/** Shows a folder or a report in the program that the system has for it. */
export async function openPlace(place: Place, row: IntakeFileRow): Promise<void> {
  const path = placesOf(row)[place];
  // Whatever keeps the system from opening it, the system says itself.
  const isOpen = place === 'openFolder' && (await openCustomerFolder(row).catch(() => false));
  if (path && !isOpen) await window.qk.invoke('fs:openFile', path).catch(() => undefined);
}

/** The folder of a customer may have got another name since; whoever received the files finds it. */
async function openCustomerFolder({ jobs: { download } }: IntakeFileRow): Promise<boolean> {
  if (!download?.intake || download.intake.source === 'direct') return false;
  return (await window.qk.invoke('qk:intake:open-folder', download.intake)).ok;
}
