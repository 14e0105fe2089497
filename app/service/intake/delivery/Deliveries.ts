import { dirname } from 'node:path';
import { isTakenAway } from '../../../node/askFolder.ts';
import { messageOf } from '../../../shared/errors.ts';
import { isDirectIntake } from '../../../shared/intake/directIntake.ts';
import { isAiName } from '../../../shared/intake/madeNames.ts';
import type { CustomerIntakeSettings } from '../../../shared/settings/customerIntake.ts';
import type { IntakeCore } from '../IntakeCore.ts';
import { refResultKey } from '../records/keys.ts';
import type { PrintCopyNews } from '../report/printCopyItem.ts';
import type { InspectionOrder } from '../steps.ts';
import type { Reach } from '../workWithinReach.ts';
import { type FileToImpose, ImposeSends } from './ImposeSends.ts';
import { notePrintCopy } from './notePrintCopy.ts';
import { PrintCopies } from './PrintCopies.ts';

/** What is printed of a file; null: nothing. Of an Illustrator file that can only be its fixed copy. */
export async function fileToPrint(
  { pdfPath, aiSibling, policy }: Pick<FinishedFile, 'pdfPath' | 'aiSibling' | 'policy'>,
  finalPath: string | null,
): Promise<string | null> {
  if (aiSibling) return null;
  if (finalPath && !(await isTakenAway(finalPath, policy.baseDir))) return finalPath;
  return isAiName(pdfPath) ? null : pdfPath;
}

/** Whoever puts in the same file once more on one day has a new folder for it, and yet it is the same job. */
function orderFolder({ targetDir, ref }: InspectionOrder): string {
  return isDirectIntake(ref.intake) ? dirname(targetDir) : targetDir;
}

/** A file that is ready, as far as its delivery goes. */
export interface FinishedFile extends InspectionOrder, Pick<FileToImpose, 'damaged' | 'content'> {
  reach: Pick<Reach, 'confirm'>;
  /** A PDF of the same name is printed in its place. */
  aiSibling: object | null;
}

/** Brings finished files where the shop prints and imposes. No failure stops a file: what does not arrive comes later. */
export class Deliveries {
  readonly #core: IntakeCore;
  readonly #printCopies: PrintCopies;
  readonly #imposeSends: ImposeSends;

  constructor(core: IntakeCore, sendSummary: (recordPath: string) => void) {
    this.#core = core;
    this.#printCopies = new PrintCopies(core, (path, news) => notePrintCopy(core, path, news, sendSummary));
    this.#imposeSends = new ImposeSends(core);
  }

  start(): void {
    this.#printCopies.queue.start();
    this.#imposeSends.queue.start();
  }

  stop(): void {
    this.#printCopies.queue.stop();
    this.#imposeSends.queue.stop();
  }

  async removeLeftovers(): Promise<void> {
    await this.#printCopies.removeLeftovers().catch((error) => {
      this.#core.logger.warn('[R2Service] 인쇄본 쪽 크기 맞춤 작업 파일 정리 실패:', messageOf(error));
    });
  }

  retryPrintCopyNow(): Promise<number> {
    return this.#printCopies.queue.retryNow();
  }

  retryImposeSendNow(): Promise<number> {
    return this.#imposeSends.queue.retryNow();
  }

  /** Announces the copy, so that nobody takes the file for done before. Null: no copies are made. */
  announceCopy({ ref, pdfPath }: InspectionOrder, { printCopyPath }: CustomerIntakeSettings): string | null {
    return printCopyPath.trim() ? this.#core.addFileJob('printcopy', ref, pdfPath) : null;
  }

  /**
   * From now on the file's copies come, whatever happens to the application, and to the original. The answer makes them, and
   * tells what came of the print copy; null when there is none.
   */
  async announce(
    file: FinishedFile,
    {
      finalPath = null,
      copyJobId,
      recordPath,
      pages = 0,
    }: { finalPath?: string | null; copyJobId: string | null; recordPath?: string; pages?: number },
  ): Promise<() => Promise<PrintCopyNews | null>> {
    const src = await fileToPrint(file, finalPath);
    const about = copyJobId && { jobId: copyJobId, ...(recordPath && { recordPath }) };
    const copy = about && (await this.#announceCopy(src, file, about, pages));
    const contentCode = file.contentCode ?? file.ref.contentCode;
    const wasAnnounced = file.isDelivered === true;
    const targetDir = orderFolder(file);
    const srcBase = file.policy.baseDir;
    const send = await this.#imposeSends.announce({ ...file, targetDir, contentCode, src, srcBase, wasAnnounced });
    await this.#core.unfinished.change(file.ref, { isDelivered: true });
    return async () => {
      const news = copy ? await copy() : null;
      await send?.();
      return news;
    };
  }

  async #announceCopy(
    src: string | null,
    file: FinishedFile,
    about: { jobId: string; recordPath?: string },
    pages: number,
  ): Promise<() => Promise<PrintCopyNews | null>> {
    const { ref, damaged, aiSibling, policy, reach, isDelivered: wasAnnounced = false } = file;
    const skip = (status: Parameters<PrintCopies['skip']>[1]) => async () =>
      this.#printCopies.skip(about.jobId, status);
    if (damaged) return skip('skipped_danger');
    if (aiSibling) return skip('skipped_ai_pdf_sibling');
    if (!src) return skip('skipped_ai');
    const copied = { ...about, resultKey: refResultKey(ref), fileName: ref.file };
    return this.#printCopies.announce({ src, srcBase: policy.baseDir }, copied, { pages, wasAnnounced, reach });
  }
}
