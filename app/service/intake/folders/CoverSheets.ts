import { join } from 'node:path';
import { isFolderWithinReach } from '../../../node/askFolder.ts';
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
import { SerialQueue } from '../../../shared/serial.ts';
import { freeBytes } from '../freeBytes.ts';
import type { IntakeCore } from '../IntakeCore.ts';
import { recordIntakeDoubiraLine } from '../records/folderLines.ts';
import type { ReceivedFile } from '../steps.ts';
import { type Reach, workWithinReach } from '../workWithinReach.ts';
import { CoverSheetList, type CoverSheetOrder } from './CoverSheetList.ts';
import { doubiraInputs } from './doubiraInputs.ts';
import { drawCoverSheet } from './drawCoverSheet.ts';

/** Files of a submission are announced one by one: a sheet is made when no more have come for that long. */
const SETTLE_MS = 2000;

/** Larger than any sheet: with less than that on the drive, none is tried again. */
const ROOM_BYTES = 1024 ** 2;

type FileOfFolder = Pick<ReceivedFile, 'targetDir' | 'id' | 'order' | 'clientLabel' | 'ref' | 'policy'>;

/** One cover sheet for each customer's folder, in the size of most of its pages. */
export class CoverSheets {
  readonly #waiting = new Map<string, { timer: NodeJS.Timeout; jobId: string | null }>();
  readonly #making = new SerialQueue();
  readonly #list: CoverSheetList;

  constructor(private readonly core: IntakeCore) {
    this.#list = new CoverSheetList(core);
  }

  /**
   * To be called whenever a file has come, has been unpacked or has failed to come. Files that were put in by hand get no
   * sheet.
   */
  async request({ targetDir, id, order: facts, clientLabel, ref, policy }: FileOfFolder): Promise<void> {
    if (isDirectIntake(ref.intake)) return;
    const { baseDir } = policy;
    const order = { folder: targetDir, baseDir, ref, ...intakeDoubiraText(id, facts, clientLabel) };
    const { doubira } = await this.core.settings();
    this.#wait(order, doubira ? this.#addJob(order) : null);
    if (doubira) await this.#list.add(order);
  }

  /** Makes the sheets that an earlier run has left, and those for which the disk had no room, as soon as it can. */
  async goOn(): Promise<void> {
    for (const order of await this.#list.all()) {
      const { folder, baseDir } = order;
      if (this.#waiting.has(folder) || !(await isFolderWithinReach(baseDir))) continue; // It may be a share that is not connected yet.
      const free = await freeBytes(baseDir);
      if (free === null || free > ROOM_BYTES) this.#wait(order, null);
    }
  }

  /** The last request of a folder takes the place of those before it. */
  #wait(order: CoverSheetOrder, jobId: string | null): void {
    const earlier = this.#waiting.get(order.folder);
    clearTimeout(earlier?.timer);
    if (earlier?.jobId) this.core.jobs.drop(earlier.jobId);
    const timer = setTimeout(() => {
      this.#waiting.delete(order.folder);
      void this.#make(order, jobId);
    }, SETTLE_MS).unref();
    this.#waiting.set(order.folder, { timer, jobId });
  }

  #make(order: CoverSheetOrder, queued: string | null): Promise<void> {
    const { jobs } = this.core;
    const { folder, ref, baseDir } = order;
    let jobId = queued;
    return workWithinReach(this.core, this.#making, { ref, policy: { baseDir } }, async (reach) => {
      const isOn = (await this.core.settings()).doubira;
      const isComing = isOn && this.#isComing(folder);
      if (!isOn || isComing) {
        if (jobId) jobs.drop(jobId);
        // The last file decides on the size too, whether it comes or fails.
        if (isComing && !this.#waiting.has(folder)) this.#wait(order, null);
        return this.#forget(folder);
      }
      jobId ??= this.#addJob(order);
      const hadRoom = await this.#tryToMake(order, jobId, reach);
      if (hadRoom) await this.#forget(folder);
    });
  }

  /** A folder that has got another file since gets its sheet for that one. */
  async #forget(folder: string): Promise<void> {
    if (!this.#waiting.has(folder)) await this.#list.remove(folder);
  }

  /** False: it has to wait until there is room on the disk. */
  async #tryToMake(order: CoverSheetOrder, jobId: string, reach: Reach): Promise<boolean> {
    const { jobs, logger } = this.core;
    const { folder, fileName } = order;
    try {
      const sheet = await this.#makeInFolder(order, jobId);
      if (!sheet) {
        await reach.confirm();
        jobs.drop(jobId);
        return true;
      }
      const { skipped, page_size_pt, size_source: size } = sheet;
      logger.log(`[R2Service] 도비라 ${skipped ? '이미 있음' : '생성'}:`, { folder, fileName, page_size_pt, size });
      if (size && !skipped) await this.#noteSize(folder, size);
      jobs.finish(jobId, skipped ? 'skipped' : 'done', {
        output: fileName,
        ...(skipped && { code: 'exists' }),
        ...(size?.choice && { size: mmText(size.choice.mm), sizeRule: size.choice.rule ?? null }),
      });
      return true;
    } catch (error) {
      await reach.confirm();
      const reason = messageOf(error);
      logger.warn('[R2Service] 도비라 생성 실패(원본 다운로드는 정상):', folder, reason);
      jobs.finish(jobId, 'failed', { reason });
      return !/ENOSPC|EDQUOT/.test(reason);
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
