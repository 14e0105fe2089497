import { join } from 'node:path';
import { readRecord, writeRecord } from '../../../node/recordFile.ts';
import { type DuplicateScope, localDay, sameDuplicateScope } from '../../../shared/impose/autoRules.ts';
import type { ImposeJob } from '../../../shared/impose/imposeJobs.ts';
import { SerialQueue } from '../../../shared/serial.ts';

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

/** Tells when a file comes a second time. Those that went out are known also when their jobs are gone from the list. */
export class SeenFiles {
  #entries: readonly SeenEntry[] | null = null;
  readonly #additions = new SerialQueue();

  constructor(private readonly folder: string) {}

  /** The same file, if it came before; `jobs` has the newest first. */
  async earlier(job: ImposeJob, jobs: readonly ImposeJob[]): Promise<{ at: string; name: string } | null> {
    const { hash, size } = job.auto!;
    if (!hash) return null;
    const scope = scopeOf(job);
    const before = jobs.slice(jobs.indexOf(job) + 1);
    const other = before.find(
      (other) => other.auto?.hash === hash && other.auto.size === size && sameDuplicateScope(scope, scopeOf(other)),
    );
    if (other) return { at: other.createdAt, name: other.fileName };
    const seen = (await this.#read()).find(
      (entry) => entry.h === hash && entry.size === size && entry.job !== job.id && sameDuplicateScope(scope, entry),
    );
    return seen ? { at: seen.at, name: seen.name } : null;
  }

  /** The file of that job has gone out. */
  add(job: ImposeJob): Promise<void> {
    return this.#additions.run(async () => {
      const { hash, size } = job.auto!;
      const known = await this.#read();
      if (!hash || size === null || known.some((entry) => entry.job === job.id)) return;
      const entry = { h: hash, size, at: new Date().toISOString(), name: job.fileName, job: job.id, ...scopeOf(job) };
      this.#entries = [entry, ...known].slice(0, SEEN_MAX);
      await writeRecord(this.#file, { version: 1, items: this.#entries });
    });
  }

  async #read(): Promise<readonly SeenEntry[]> {
    const stored = this.#entries ?? (await readRecord(this.#file, isSeenList))?.items;
    this.#entries ??= stored ?? []; // Somebody else may have read them meanwhile, and added one.
    return this.#entries;
  }

  get #file(): string {
    return join(this.folder, 'auto_seen.json');
  }
}

function scopeOf({ source, auto, createdAt, intakeRef }: ImposeJob): DuplicateScope {
  return {
    source: source === 'intake' ? 'intake' : 'folder',
    kind: auto?.kind ?? '',
    day: localDay(createdAt),
    orderKey: intakeRef?.orderKey ?? null,
    submitId: intakeRef?.submitId ?? null,
  };
}

function isSeenList(value: unknown): value is { items: SeenEntry[] } {
  const { items } = (value ?? {}) as { items?: unknown };
  return Array.isArray(items) && items.every((item) => typeof item?.h === 'string');
}
