import type { ResultProgress } from '../../../shared/intake/intakeResults.ts';
import type { OutlineStatus } from '../../../shared/intake/outlineCopies.ts';
import type { IntakeCore } from '../IntakeCore.ts';
import type { OutlinedFile, OutlineItem } from './OutlineQueue.ts';

const MOST_FILES = 2000;

/** What the window's header shows of the copies. They may be ready long after the batch of files that they belong to. */
export class OutlineChip {
  /** The newest files, with the pages that keep text in their copies; null: none does, or nobody knows yet. */
  readonly #files = new Map<string, { batchId: string; partialPages: number | null }>();
  #lastStatus = 0;
  /** Of the engine's work on the file that is being made. */
  #now: { phase: string | null; progress: ResultProgress | null } = { phase: null, progress: null };

  constructor(
    private readonly core: IntakeCore,
    private readonly items: () => readonly Readonly<OutlineItem>[] | null,
  ) {
    core.mediator.addObserver('IntakeJobStatus', this, ({ batchEnded }) => {
      if (batchEnded && this.#partialOf(batchEnded.id)) this.send();
    });
  }

  status(): OutlineStatus {
    const items = this.items() ?? [];
    const running = items.find(({ state }) => state === 'running');
    const queued = items.filter(({ state }) => state === 'queued');
    return {
      seq: ++this.#lastStatus,
      active: running !== undefined,
      queued: queued.length,
      phase: running ? this.#now.phase : null,
      progress: running ? this.#now.progress : null,
      startedAt: running?.startedAt ?? null,
      submitKey: (running ?? queued[0])?.meta.resultKey ?? null,
      batchPartial: this.#partialOf(this.core.jobs.lastBatchId()),
    };
  }

  send(): void {
    this.core.mediator.notification('IntakeOutlineStatus', this.status());
  }

  showProgress(phase: string | null, progress: ResultProgress | null): void {
    this.#now = { phase, progress };
  }

  noteBatch(file: OutlinedFile, batchId: string | null): void {
    if (!batchId) return;
    const key = keyOf(file);
    this.#files.delete(key);
    this.#files.set(key, { batchId, partialPages: null });
    if (this.#files.size > MOST_FILES) this.#files.delete(this.#files.keys().next().value!);
  }

  notePartial(file: OutlinedFile, partialPages: number | null): void {
    const known = this.#files.get(keyOf(file));
    if (known) known.partialPages = partialPages;
  }

  #partialOf(batch: string | null): OutlineStatus['batchPartial'] {
    const partial = [...this.#files.values()].flatMap(({ batchId, partialPages }) =>
      batchId === batch && partialPages !== null ? partialPages : [],
    );
    if (!batch || partial.length === 0) return null;
    return { batchId: batch, files: partial.length, pages: partial.reduce((sum, pages) => sum + pages) };
  }
}

const keyOf = ({ resultKey, fileName }: OutlinedFile) => `${resultKey}\0${fileName}`;
