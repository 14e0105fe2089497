import { join } from 'node:path';
import { messageOf } from '../../../shared/errors.ts';
import {
  type DoubiraSizeSource,
  doubiraSizeLine,
  intakeDoubiraText,
  mmText,
} from '../../../shared/intake/coverSheet.ts';
import { isDirectIntake } from '../../../shared/intake/directIntake.ts';
import { doubiraFileName } from '../../../shared/intake/madeNames.ts';
import { isUnderWay } from '../../../shared/intake/outcomes.ts';
import type { IntakeFileRef } from '../../../shared/intake/receivedFile.ts';
import { SerialQueue } from '../../../shared/serial.ts';
import type { IntakeCore } from '../IntakeCore.ts';
import { recordIntakeDoubiraLine } from '../records/folderLines.ts';
import type { ReceivedFile } from '../steps.ts';
import { doubiraInputs } from './doubiraInputs.ts';
import { drawCoverSheet } from './drawCoverSheet.ts';

/** Files of a submission are announced one by one: a sheet is made when no more have come for that long. */
const SETTLE_MS = 2000;

type FileOfFolder = Pick<ReceivedFile, 'targetDir' | 'id' | 'order' | 'clientLabel' | 'ref'>;

interface CoverSheetOrder {
  folder: string;
  title: string;
  fileName: string;
  ref: IntakeFileRef;
}

/** One cover sheet for each customer's folder, in the size of most of its pages. */
export class CoverSheets {
  readonly #waiting = new Map<string, { timer: NodeJS.Timeout; jobId: string | null }>();
  readonly #making = new SerialQueue();

  constructor(private readonly core: IntakeCore) {}

  /**
   * To be called whenever a file has come, has been unpacked or has failed to come. Files that were put in by hand get no
   * sheet.
   */
  async request({ targetDir, id, order: facts, clientLabel, ref }: FileOfFolder): Promise<void> {
    if (isDirectIntake(ref.intake)) return;
    const order = { folder: targetDir, ref, ...intakeDoubiraText(id, facts, clientLabel) };
    const { doubira } = await this.core.settings();
    this.#wait(order, doubira ? this.#addJob(order) : null);
  }

  /** The last request of a folder takes the place of those before it. */
  #wait(order: CoverSheetOrder, jobId: string | null): void {
    const earlier = this.#waiting.get(order.folder);
    clearTimeout(earlier?.timer);
    if (earlier?.jobId) this.core.jobs.drop(earlier.jobId);
    const timer = setTimeout(() => {
      this.#waiting.delete(order.folder);
      void this.#making.run(() => this.#make(order, jobId));
    }, SETTLE_MS).unref();
    this.#waiting.set(order.folder, { timer, jobId });
  }

  async #make(order: CoverSheetOrder, queued: string | null): Promise<void> {
    const { jobs, logger } = this.core;
    const { folder, fileName } = order;
    const isOn = (await this.core.settings()).doubira;
    const isComing = isOn && this.#isComing(folder);
    if (!isOn || isComing) {
      if (queued) jobs.drop(queued);
      // The last file decides on the size too, whether it comes or fails.
      if (isComing && !this.#waiting.has(folder)) this.#wait(order, null);
      return;
    }
    const jobId = queued ?? this.#addJob(order);
    try {
      const sheet = await this.#makeInFolder(order, jobId);
      if (!sheet) return jobs.drop(jobId);
      const { skipped, page_size_pt, size_source: size } = sheet;
      logger.log(`[R2Service] 도비라 ${skipped ? '이미 있음' : '생성'}:`, { folder, fileName, page_size_pt, size });
      if (size && !skipped) await this.#noteSize(folder, size);
      jobs.finish(jobId, skipped ? 'skipped' : 'done', {
        output: fileName,
        ...(skipped && { code: 'exists' }),
        ...(size?.choice && { size: mmText(size.choice.mm), sizeRule: size.choice.rule ?? null }),
      });
    } catch (error) {
      logger.warn('[R2Service] 도비라 생성 실패(원본 다운로드는 정상):', folder, messageOf(error));
      jobs.finish(jobId, 'failed', { reason: messageOf(error) });
    }
  }

  #isComing(folder: string): boolean {
    const { jobs } = this.core;
    const coming = jobs.jobsWhere(
      (job) => job.folder === folder && ['download', 'unzip'].includes(job.kind) && isUnderWay(job.state),
    );
    return coming.length > 0;
  }

  /** Nothing is renamed or moved there meanwhile. Null when the folder has a sheet, or no pages that need one. */
  #makeInFolder({ folder, fileName, title }: CoverSheetOrder, jobId: string) {
    const { jobs, mediator } = this.core;
    return this.core.withFolderLock(folder, async () => {
      const { hasSheet, inputs } = await doubiraInputs(folder);
      if (hasSheet || inputs.length === 0) return null;
      const output = join(folder, fileName);
      jobs.update(jobId, { path: output });
      jobs.start(jobId);
      return drawCoverSheet(mediator.assetsDir, { folder, inputs, output, title });
    });
  }

  /** It takes the folder's lock itself. */
  async #noteSize(folder: string, size: DoubiraSizeSource): Promise<void> {
    const line = doubiraSizeLine(size);
    if (!line) return;
    await recordIntakeDoubiraLine(this.core, folder, line).catch((error) => {
      this.core.logger.warn('[R2Service] 도비라 판형 줄 기록 실패:', messageOf(error));
    });
  }

  #addJob({ folder, ref }: CoverSheetOrder): string {
    return this.core.addFileJob('doubira', ref, join(folder, doubiraFileName('…')));
  }
}
