import type { QueuedPartRow } from '../../../../shared/jobs.ts';
import type { Notifications } from '../../../../shared/mediator/events.ts';
import { joinPath } from '../../../paths.ts';
import { confirmDeletion } from './confirmDeletion.ts';
import type { PartQueueEntry } from './PartList.ts';
import { entryOf } from './partEntry.ts';

type PartFolder = Notifications['QuantityTyped']['workFolder'];

/** What the window knows of a product's parts between one list and the next. */
export class WaitingParts {
  readonly entries = new Map<string, PartQueueEntry>();
  readonly #workFolder: PartFolder;
  readonly #reportedFailures = new Set<string>();
  /** Parts that are deleted or placed in full: a list that was on its way meanwhile must not bring them back. */
  readonly #gone = new Set<string>();

  /** The work folder is one of the user data folder. */
  constructor(workFolder: PartFolder) {
    this.#workFolder = workFolder;
  }

  /** Takes a new list in, and answers those of its parts that still wait. */
  update(parts: readonly QueuedPartRow[], firstQuantity: (part: QueuedPartRow) => number): QueuedPartRow[] {
    const waiting = parts.filter(({ job_id }) => !this.#gone.has(job_id));
    for (const part of waiting) {
      const entry = entryOf(part, this.entries.get(part.job_id), firstQuantity(part));
      this.entries.set(part.job_id, entry);
      if (entry.failed) this.#reportFailure(part);
    }
    return waiting;
  }

  changeQuantity(uuid: string, quantity: number): void {
    const entry = this.entries.get(uuid);
    if (!entry || entry.locked) return;
    entry.quantity = quantity;
    window.qk
      .notify('QuantityTyped', { workFolder: this.#workFolder, uuid, quantity })
      .catch((error: unknown) => console.warn('[Part list] The quantity was not saved:', error));
  }

  /** Parts that are placed in full go; of the others the remaining copies stay, and nobody changes their number. */
  nested({ fullyNested, partiallyNested }: Notifications['NestingRecordSaved']): void {
    for (const { uuid } of fullyNested) this.#forget(uuid);
    for (const { uuid, remaining } of partiallyNested) {
      const entry = this.entries.get(uuid);
      if (entry) this.entries.set(uuid, { ...entry, quantity: remaining, locked: true });
    }
  }

  /** Deletes parts with their folders, unless the user says no. */
  async delete(uuids: readonly string[]): Promise<boolean> {
    if (!(await confirmDeletion(uuids.length))) return false;
    for (const uuid of uuids) await this.#deletePart(uuid);
    return true;
  }

  async #deletePart(uuid: string): Promise<void> {
    try {
      const userData = await window.qk.invoke('fs:getUserDataPath');
      await window.qk.invoke('fs:rmDir', joinPath(userData, this.#workFolder, 'queued', uuid));
      this.#forget(uuid);
    } catch (error) {
      console.error(`[Part list] ${uuid} was not deleted:`, error);
    }
  }

  #forget(uuid: string): void {
    this.#gone.add(uuid);
    this.entries.delete(uuid);
  }

  #reportFailure({ job_id, file_name = '', fail_reason = '', origin = '' }: QueuedPartRow): void {
    if (this.#reportedFailures.has(job_id)) return;
    this.#reportedFailures.add(job_id);
    const ext = file_name.split('.').at(-1)?.toLowerCase();
    window.logFeatureUsage('convert_fail', { detail: { file: file_name, ext, reason: fail_reason, origin } });
  }
}
