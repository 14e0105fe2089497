import { join } from 'node:path';
import type { DuplicateScope } from '../../../shared/impose/autoRules.ts';
import { SerialQueue } from '../../../shared/serial.ts';
import { readRecord, writeRecord } from '../../intake/records/recordFile.ts';

const SEEN_MAX = 2000;

interface SeenEntry extends DuplicateScope {
  /** SHA-256, */
  h: string;
  size: number;
  at: string;
  name: string;
  /** and the job that has sent it. */
  job: string;
}

/** Files that went out, also those whose jobs are gone from the list. */
export class SeenFiles {
  #entries: readonly SeenEntry[] | null = null;
  readonly #additions = new SerialQueue();

  constructor(private readonly folder: string) {}

  async list(): Promise<readonly SeenEntry[]> {
    const stored = this.#entries ?? (await readRecord(this.#file, isSeenList))?.items;
    this.#entries ??= stored ?? []; // Somebody else may have read them meanwhile, and added one.
    return this.#entries;
  }

  add(entry: SeenEntry): Promise<void> {
    return this.#additions.run(async () => {
      const known = await this.list();
      if (known.some(({ job }) => job === entry.job)) return;
      this.#entries = [entry, ...known].slice(0, SEEN_MAX);
      await writeRecord(this.#file, { version: 1, items: this.#entries });
    });
  }

  get #file(): string {
    return join(this.folder, 'auto_seen.json');
  }
}

function isSeenList(value: unknown): value is { items: SeenEntry[] } {
  const { items } = (value ?? {}) as { items?: unknown };
  return Array.isArray(items) && items.every((item) => typeof item?.h === 'string');
}
