import { randomUUID } from 'node:crypto';
import { basename, join } from 'node:path';
import { runtime } from '../../base/runtime.ts';
import type { IntakeCore } from '../IntakeCore.ts';
import type { PrintCopyNews, PrintCopyState } from '../report/printCopyItem.ts';
import { type CopyOrder, PrintCopyQueue, type RetryOutcome } from './PrintCopyQueue.ts';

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

  constructor(
    private readonly core: IntakeCore,
    /** Hears what came of a copy that had to wait, and in whose record it belongs. */
    private readonly settled: (recordPath: string, news: PrintCopyNews & { attempts: number }) => Promise<void>,
  ) {
    this.queue = new PrintCopyQueue(
      {
        folder: join(runtime().userDataDir, 'intake-print-copy'),
        label: 'PrintCopyQueue',
        destination: async () => (await core.readSettings()).printCopyPath.trim(),
        retried: (order, outcome) => this.#retried(order, outcome),
      },
      core.logger,
    );
  }

  /** It never fails: what does not arrive is copied again later. Null: print copies have been switched off. */
  async copy(src: string, file: CopiedFile): Promise<PrintCopyNews | null> {
    const { jobs, logger } = this.core;
    jobs.start(file.jobId, 'copy');
    const result = await this.queue.copyNow({ src, name: basename(src), meta: { ...file, run: RUN } });
    switch (result.status) {
      case 'off':
        jobs.drop(file.jobId);
        return null;
      case 'ok':
        logger.log('[R2Service] 인쇄용 파일 복사:', { file: basename(src), as: result.name });
        jobs.finish(file.jobId, 'done', { status: 'ok', name: result.name });
        return { status: 'ok', name: result.name };
      case 'failed': {
        const { error, retry } = result;
        jobs.finish(file.jobId, 'failed', { status: 'failed', code: 'print_copy_failed', error, retry });
        return { status: 'failed', error, retry };
      }
    }
  }

  /** For a file that is not copied. */
  skip(jobId: string, status: Exclude<PrintCopyState, 'ok' | 'failed' | 'off'>): PrintCopyNews {
    const codes = { skipped_danger: 'danger', skipped_ai: 'ai_no_final', skipped_ai_pdf_sibling: 'ai_pdf_sibling' };
    this.core.jobs.finish(jobId, 'skipped', { status, code: codes[status] });
    return { status };
  }

  async #retried({ meta }: CopyOrder, outcome: RetryOutcome): Promise<void> {
    if (outcome.status === 'failed' && !outcome.final) return;
    const { jobId, resultKey, fileName, recordPath, run } = meta as unknown as CopiedFile & { run: string };
    const { status, attempts } = outcome;
    const news: PrintCopyNews = status === 'ok' ? { status, name: outcome.name } : { status, error: outcome.error };
    if (recordPath) await this.settled(recordPath, { ...news, attempts });

    const state = status === 'ok' ? 'done' : 'failed';
    const gaveUp = status === 'failed' && { code: 'print_copy_failed', gaveUp: true };
    const summary = { ...news, retry: false, attempts, ...gaveUp };
    if (run === RUN && this.core.jobs.refinish(jobId, state, summary)) return;
    await this.core.results.patchJob(resultKey, fileName, 'printcopy', { state, summary, endedAt: Date.now() });
  }
}
