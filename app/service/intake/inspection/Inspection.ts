import { join } from 'node:path';
import { runtime } from '../../../node/runtime.ts';
import { messageOf } from '../../../shared/errors.ts';
import type { IntakeJobKind } from '../../../shared/intake/intakeJobs.ts';
import { isAiName } from '../../../shared/intake/madeNames.ts';
import type { IntakeFileRef } from '../../../shared/intake/receivedFile.ts';
import { SerialQueue } from '../../../shared/serial.ts';
import type { IntakeCore } from '../IntakeCore.ts';
import type { InspectionOrder } from '../steps.ts';
import { type Reach, workWithinReach } from '../workWithinReach.ts';
import { IntakeSameFileIndex } from './IntakeSameFileIndex.ts';
import { type BegunFile, type InspectionSteps, inspectFile } from './inspectFile.ts';
import { tidyUpFixes } from './makeFixedCopy.ts';
import { type AskOfSubmission, SiblingSearch } from './SiblingSearch.ts';

/** The jobs of a file that end here, whatever happens. */
const MADE_HERE: readonly IntakeJobKind[] = ['inspect', 'structfix', 'fontfix', 'spot2cmyk', 'printcopy'];

type NextSteps = Pick<InspectionSteps, 'sendSummary' | 'deliveries' | 'outlines'> & { ask: AskOfSubmission };

/** Every received PDF and Illustrator file passes through here, one at a time, whoever sent it. */
export class Inspection {
  readonly #files = new SerialQueue();
  readonly #sameFiles: IntakeSameFileIndex;
  readonly #steps: InspectionSteps;
  readonly #siblings: SiblingSearch;

  constructor(
    private readonly core: IntakeCore,
    originals: InspectionSteps['originals'],
    { ask, ...next }: NextSteps,
  ) {
    this.#sameFiles = new IntakeSameFileIndex(join(runtime().userDataDir, 'intake-same-file'), core.logger);
    this.#steps = { originals, sameFiles: this.#sameFiles, ...next };
    this.#siblings = new SiblingSearch(core, ask);
  }

  /** Clears up after an application that was killed in the middle of a file. */
  async start(): Promise<void> {
    void this.#sameFiles.prune();
    await tidyUpFixes().catch((error) => {
      this.core.logger.warn('[R2Service] 중단된 보정 정리 실패:', messageOf(error));
    });
  }

  /** Nobody waits for it, and it never fails. */
  queue(order: InspectionOrder): void {
    const jobId = this.core.addFileJob('inspect', order.ref, order.pdfPath);
    void this.#enter(order, jobId);
  }

  async #enter(order: InspectionOrder, jobId: string): Promise<void> {
    // What is to be done with it goes by files that may still be on their way. No other file waits for them.
    const aiSibling = isAiName(order.pdfPath) ? await this.#siblings.find(order) : null;
    const { ref, archive, tries = 0 } = order;
    const begun: BegunFile = {};
    const inspect = async (reach: Reach) => {
      await this.core.unfinished.change(ref, { tries: tries + 1 });
      return inspectFile(this.core, this.#steps, { ...order, jobId, aiSibling, reach }, begun);
    };
    const { recordPath, outlined } = await workWithinReach(this.core, this.#files, order, inspect).catch((error) => {
      const reason = messageOf(error);
      this.core.logger.warn('[R2Service] PDF 검사 처리 실패(다운로드는 정상):', { file: ref.file, reason });
      const ofFile = this.core.jobs.jobsWhere(({ fileKey }) => fileKey === ref.fileKey);
      for (const { id, kind } of ofFile) {
        if (MADE_HERE.includes(kind)) this.core.jobs.finish(id, 'failed', { reason });
      }
      return { recordPath: null, outlined: null };
    });
    archive?.ended?.(recordPath);
    void this.#end(ref, archive ? null : recordPath, outlined);
  }

  /** No other file waits for that. */
  async #end(ref: IntakeFileRef, recordPath: string | null, outlined: Promise<void> | null): Promise<void> {
    await outlined;
    await this.core.results.markProcessed(ref, recordPath);
  }
}
