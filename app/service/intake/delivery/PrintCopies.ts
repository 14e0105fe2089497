import { randomUUID } from 'node:crypto';
import { basename, join } from 'node:path';
import { runtime } from '../../../node/runtime.ts';
import type { IntakeCore } from '../IntakeCore.ts';
import type { PrintCopyNews, PrintCopyState } from '../report/printCopyItem.ts';
import type { Reach } from '../workWithinReach.ts';
import { FittedCopies, type Fitting } from './FittedCopies.ts';
import { normJobSummary } from './normSummary.ts';
import { type CopyOrder, type PrintCopyItem, PrintCopyQueue, type RetryOutcome } from './PrintCopyQueue.ts';

/** Numbers of jobs begin anew in every run: this tells whose they are. */
const RUN = randomUUID();

/** Where the outcome of a copy belongs, also when it comes in a later run. */
export interface CopiedFile {
  jobId: string;
  /** Of the file's results, and its name there. */
  resultKey: string | null;
  fileName: string;
  /** Of its inspection, if there was one. */
  recordPath?: string;
}

/** Copies finished files into the folder from which the shop prints. */
export class PrintCopies {
  readonly queue: PrintCopyQueue;
  readonly #fitted: FittedCopies;

  constructor(
    private readonly core: IntakeCore,
    /** Hears what came of a copy that had to wait, and in whose record it belongs. */
    private readonly settled: (recordPath: string, news: PrintCopyNews & { attempts: number }) => Promise<void>,
  ) {
    this.#fitted = new FittedCopies(core);
    this.queue = new PrintCopyQueue(
      {
        folder: join(runtime().userDataDir, 'intake-print-copy'),
        label: 'PrintCopyQueue',
        destination: async () => (await core.readSettings()).printCopyPath.trim(),
        retried: (order, outcome) => this.#retried(order, outcome),
        replaced: (src) => void this.#fitted.remove(src),
      },
      core.logger,
    );
  }

  /**
   * From now on the copy comes, whatever happens to the application. The answer makes it, and never fails: what does not
   * arrive is copied again later. It answers null when print copies have been switched off.
   */
  async announce(
    { src, srcBase }: Pick<CopyOrder, 'src' | 'srcBase'>,
    file: CopiedFile,
    { pages, wasAnnounced, reach }: { pages: number; wasAnnounced: boolean; reach: Pick<Reach, 'confirm'> },
  ): Promise<() => Promise<PrintCopyNews | null>> {
    const { jobs } = this.core;
    const { printNormalize } = await this.core.settings();
    jobs.start(file.jobId, printNormalize ? 'normalize' : 'copy');
    const fitting = printNormalize ? await this.#fitted.make(src, pages) : null;
    if (fitting?.norm.status === 'failed') await reach.confirm();
    const shown = fitting && { norm: normJobSummary(fitting.norm) };
    const meta = { ...file, ...shown, run: RUN };
    const order = { src: fitting?.work ?? src, srcBase, name: basename(src), key: src, meta };
    const item = await this.queue.announce(order, { wasAnnounced });
    return () => this.#copy(item, file, fitting);
  }

  async #copy(item: PrintCopyItem, { jobId }: CopiedFile, fitting: Fitting | null): Promise<PrintCopyNews | null> {
    const { jobs, logger } = this.core;
    jobs.progress(jobId, 'copy', 0, 0);
    const fitted = fitting && { norm: fitting.norm };
    const shown = fitting && { norm: normJobSummary(fitting.norm) };
    const result = await this.queue.deliver(item);
    const waits = result.status === 'failed' && result.retry;
    if (fitting?.work && !waits) await this.#fitted.remove(fitting.work);
    switch (result.status) {
      case 'off':
        jobs.drop(jobId);
        return null;
      case 'ok':
        logger.log('[R2Service] 인쇄용 파일 복사:', { file: item.name, as: result.name });
        jobs.finish(jobId, 'done', { status: 'ok', name: result.name, ...shown });
        return { status: 'ok', name: result.name, ...fitted };
      case 'failed': {
        const { error, retry } = result;
        jobs.finish(jobId, 'failed', { status: 'failed', code: 'print_copy_failed', error, retry, ...shown });
        return { status: 'failed', error, retry, ...fitted };
      }
    }
  }

  /** For a file that is not copied. */
  skip(jobId: string, status: Exclude<PrintCopyState, 'ok' | 'failed' | 'off'>): PrintCopyNews {
    const codes = { skipped_danger: 'danger', skipped_ai: 'ai_no_final', skipped_ai_pdf_sibling: 'ai_pdf_sibling' };
    this.core.jobs.finish(jobId, 'skipped', { status, code: codes[status] });
    return { status };
  }

  /** Fitted copies that nobody delivers any more. */
  async removeLeftovers(): Promise<void> {
    await this.#fitted.removeLeftovers(await this.queue.pendingSources());
  }

  async #retried({ src, meta }: CopyOrder, outcome: RetryOutcome): Promise<void> {
    if (outcome.status === 'failed' && !outcome.final) return;
    await this.#fitted.remove(src);
    const { jobId, resultKey, fileName, recordPath, run } = meta as unknown as CopiedFile & { run: string };
    const { status, attempts } = outcome;
    const news: PrintCopyNews = status === 'ok' ? { status, name: outcome.name } : { status, error: outcome.error };
    if (recordPath) await this.settled(recordPath, { ...news, attempts });

    const state = status === 'ok' ? 'done' : 'failed';
    const gaveUp = status === 'failed' && { code: 'print_copy_failed', gaveUp: true };
    const norm = meta['norm'] ? { norm: meta['norm'] } : {};
    const summary = { ...news, retry: false, attempts, ...gaveUp, ...norm };
    if (run === RUN && this.core.jobs.refinish(jobId, state, summary)) return;
    await this.core.results.patchJob(resultKey, fileName, 'printcopy', { state, summary, endedAt: Date.now() });
  }
}
