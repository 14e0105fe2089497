import type { IntakeCore } from '../IntakeCore.ts';
import { type DirectBatches, type DirectBatchRecord, isDirectBatch } from './DirectBatches.ts';
import { directBatchState, directFeatureLog, interruptedFiles } from './directBatchState.ts';

/** The end of one step often brings the next. */
const SETTLE_MS = 1500;

/** Tells the web service how each batch went that the user has put in: once, and in numbers only. */
export class DirectUsage {
  readonly #checks = new Map<string, NodeJS.Timeout>();

  constructor(
    private readonly core: IntakeCore,
    private readonly batches: DirectBatches,
  ) {
    core.afterChange.direct = (key) => this.#checkSoon(key);
  }

  /** At the start: what the last run left undone stays undone, so its batches are over, and the user hears of it. */
  async reportEnded(): Promise<void> {
    for (const batch of await this.batches.recent()) {
      if (batch.direct && !batch.direct.logged) await this.#tellOfInterrupted(batch);
      await this.#reportIfDone(batch, true);
    }
  }

  /** Before the batch counts as reported: no later start looks at it again. */
  async #tellOfInterrupted(batch: DirectBatchRecord): Promise<void> {
    const files = interruptedFiles(this.batches.entriesOf(batch));
    if (files.length === 0) return;
    const trouble = { kind: 'directInterrupted', files, about: [batch.key] } as const;
    await this.core.mediator.request('KeepUntilRead', { spot: 'direct_intake', trouble });
  }

  /** One timer a batch: what changes until it ends is seen too. */
  #checkSoon(key: string): void {
    if (this.#checks.has(key)) return;
    const check = async () => {
      this.#checks.delete(key);
      const record = await this.core.results.load(key);
      if (isDirectBatch(record)) await this.#reportIfDone(record);
    };
    this.#checks.set(key, setTimeout(check, SETTLE_MS).unref());
  }

  async #reportIfDone(record: DirectBatchRecord, startup = false): Promise<void> {
    const { key, direct } = record;
    if (!direct || direct.logged) return;
    const state = directBatchState(this.batches.entriesOf(record), startup);
    if (!state.done) return;
    const usage = directFeatureLog(direct, state);
    this.core.mediator.notification('SocketClientToServer', usage);
    await this.core.results.setDirect(key, { logged: true });
    this.core.logger.log('[R2Service] 직접 접수 끝:', { id: direct.id, ...usage.detail });
  }
}
