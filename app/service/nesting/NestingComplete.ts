import { readdir, rename, rm } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { ACCESS_TIMEOUT_MS } from '../../node/askFolder.ts';
import { readText, replaceFile } from '../../node/files.ts';
import { messageOf } from '../../shared/errors.ts';
import { translateFailReason } from '../../shared/failReasons.ts';
import { t } from '../../shared/i18n/i18n.ts';
import type { Answer, NestedPartCount, Responds } from '../../shared/mediator/events.ts';
import type { NestingConfirmation } from '../../shared/nest/nestingResult.ts';
import { answerWithin } from '../../shared/timeLimit.ts';
import { Service } from '../base/Service.ts';
import { createLogger } from '../base/ServiceLogger.ts';
import { workFolderPath } from '../settings/workFolders.ts';
import { sendOnItsWay } from './acceptedSheets.ts';
import { countParts, describeParts } from './confirmedParts.ts';
import { FailureToTell } from './FailureToTell.ts';
import { tellWhenLate } from './lateDeliveries.ts';
import { outputBase } from './outputNames.ts';
import { CONFIRMATION, queuedFolderPath, runFolderPath, withRunFolder } from './runFolder.ts';
import { claimDelivery, deliver, type SheetDelivery, withdraw } from './sheetDelivery.ts';
import { readLayerRecord } from './sheetPdfs.ts';

/** How long the engine may take to let go of the sheet's files. */
const LET_GO_MS = 500;

type SavedRows = Answer<'GetSavedSheetRows'>;

interface Confirmed {
  confirmation: NestingConfirmation;
  delivery: SheetDelivery;
  /** ISO time. */
  since: string;
}

/** As it lies in the run folder. The sheet has no number before the output folder has answered. */
type ConfirmationNote = Confirmed | Pick<Confirmed, 'confirmation'>;

const isNumbered = (note: ConfirmationNote): note is Confirmed => 'delivery' in note;

const UNSAVED: SavedRows = { sheet: false, parts: false };

const log = createLogger('NestingComplete');

/**
 * Brings an accepted sheet into the output folder, records its parts and takes those that are done off the queue.
 * What was begun when the application ended is finished at the next start.
 */
export class NestingComplete
  extends Service
  implements Responds<'NestingCompleteConfirmed' | 'NestingStickerCompleteConfirmed'>
{
  /** Jobs whose sheets lie in the output folder. */
  readonly #delivered = new Set<string>();

  override async start(): Promise<void> {
    const begun: Promise<void>[] = [];
    for (const workFolder of [workFolderPath('hotfolder'), workFolderPath('hotfolderSticker')]) {
      const runs = await readdir(join(workFolder, 'processing', 'nesting')).catch(() => []); // No job ever ran.
      begun.push(...runs.map((processId) => this.#finishEarlier(workFolder, processId)));
    }
    // A share that doesn't answer keeps no other service from starting.
    await answerWithin(ACCESS_TIMEOUT_MS, Promise.all(begun)).catch((error) => log.warn(messageOf(error)));
  }

  async respondToNestingCompleteConfirmed(confirmation: NestingConfirmation): Promise<void> {
    await sendOnItsWay(partsOf(confirmation), this.#accept(confirmation));
  }

  async respondToNestingStickerCompleteConfirmed(confirmation: NestingConfirmation): Promise<void> {
    await this.respondToNestingCompleteConfirmed({ ...confirmation, __stickerDispatch: true });
  }

  /** Answers the parts of the sheet; none when it could not be delivered. */
  async #accept(confirmation: NestingConfirmation): Promise<readonly NestedPartCount[]> {
    const { jobId = '', hotfolder, processId = '' } = confirmation;
    const workFolder = hotfolder || workFolderPath('hotfolder');
    try {
      const run = runFolderPath(workFolder, processId);
      return await withRunFolder(run, async () => {
        if (this.#delivered.has(jobId)) {
          log.warn(`${jobId}: accepted once more, and delivered already`);
          return [];
        }
        await writeNote(run, { confirmation });
        const confirmed = await this.#deliver(confirmation, workFolder, run);
        if (jobId) this.#delivered.add(jobId);
        return this.#settle(confirmed, workFolder, run, UNSAVED);
      });
    } catch (error) {
      log.error(`${jobId}: the sheet was not delivered: ${messageOf(error)}`);
      const reason = error instanceof FailureToTell ? error.userMessage : messageOf(error);
      const userMessage = t('nesting.deliveryFailed', { error: translateFailReason(reason) });
      this.mediator.notification('NestingError', { jobId, error: messageOf(error), userMessage });
      return [];
    }
  }

  async #deliver(confirmation: NestingConfirmation, workFolder: string, run: string): Promise<Confirmed> {
    const claim = async () => {
      const folder = await outputBase(workFolder, confirmation.productType);
      return tellWhenLate(this.mediator, folder, claimDelivery(confirmation, workFolder));
    };
    const delivery = await claim().catch(async (error) => {
      await removeNote(run);
      throw error;
    });
    const confirmed = { confirmation, delivery, since: new Date().toISOString() };
    await this.#copy(delivery, run, () => writeNote(run, confirmed));
    return confirmed;
  }

  /** All files or none: without them nothing may be recorded and no part may leave the queue, now or later. */
  async #copy(delivery: SheetDelivery, run: string, prepare = async () => {}): Promise<void> {
    try {
      await prepare();
      await tellWhenLate(this.mediator, delivery.folder, deliver(delivery));
    } catch (error) {
      await removeNote(run);
      await withdraw(delivery);
      throw error;
    }
  }

  async #settle(
    { confirmation, delivery: { folder, print, cut } }: Confirmed,
    workFolder: string,
    run: string,
    saved: SavedRows,
  ): Promise<readonly NestedPartCount[]> {
    const { layers } = await readLayerRecord(run);
    let parts: readonly NestedPartCount[] = [];
    try {
      parts = await this.#record(confirmation, workFolder, run, {
        sheetNumber: basename(folder),
        outputPath: print.to,
        saved,
      });
    } catch (error) {
      log.error(`${confirmation.jobId}: the parts of the sheet were not recorded: ${messageOf(error)}`);
    }

    this.mediator.notification('KillThumbProcess', {});
    await pause(LET_GO_MS);
    await rm(run, { recursive: true, force: true, maxRetries: 3 }).catch((error) => log.warn(messageOf(error)));
    this.mediator.notification(confirmation.__stickerDispatch ? 'NestingStickerConfirmed' : 'NestingConfirmed', {
      ...confirmation,
      nestedPdfPath: print.to,
      cutPdfPath: cut?.to ?? null,
      pdfLayers: layers.length > 0 ? layers.map(String) : null,
    });
    return parts;
  }

  async #record(
    confirmation: NestingConfirmation,
    workFolder: string,
    run: string,
    { sheetNumber, outputPath, saved }: { sheetNumber: string; outputPath: string; saved: SavedRows },
  ): Promise<readonly NestedPartCount[]> {
    const processId = basename(run);
    const parts = await partsOnSheet(confirmation, workFolder, run);
    if (parts.length === 0) return [];
    const fullyNested = parts.filter(({ remaining }) => remaining === 0);
    const partiallyNested = parts.filter(({ remaining }) => remaining > 0);

    const {
      totalParts = 0,
      totalGroups = 0,
      durationMs = 0,
      binWidth = 0,
      binHeight = 0,
      productType = '',
    } = confirmation;
    const size = { totalParts, totalGroups, durationMs, binWidth, binHeight, productType };
    if (!saved.sheet) {
      this.mediator.notification('SaveNestingSheetInfo', { processId, sheetNumber, outputPath, ...size });
    }
    if (!saved.parts) this.mediator.notification('SaveNestingRecord', { processId, sheetNumber, parts });
    this.mediator.notification('NestingRecordSaved', { processId, sheetNumber, fullyNested, partiallyNested });

    // Events are heard a moment later: the record must be there before its first part goes.
    await pause(0);
    for (const { uuid } of fullyNested) {
      try {
        await removeQueued(queuedFolderPath(workFolder, uuid), join(run, `nested-${uuid}`));
      } catch (error) {
        log.warn(`Part ${uuid} was not taken off the queue: ${messageOf(error)}`);
      }
    }
    return parts;
  }

  async #finishEarlier(workFolder: string, processId: string): Promise<void> {
    try {
      const run = runFolderPath(workFolder, processId);
      const note = await readText(join(run, CONFIRMATION));
      if (note === null) return; // The job was never confirmed.
      const accepted = JSON.parse(note) as ConfirmationNote;
      log.log(`Finishing the confirmation of ${processId}`);
      await sendOnItsWay(partsOf(accepted.confirmation), this.#finish(accepted, workFolder, run));
    } catch (error) {
      log.error(`The confirmation of ${processId} could not be finished: ${messageOf(error)}`);
    }
  }

  async #finish(accepted: ConfirmationNote, workFolder: string, run: string): Promise<readonly NestedPartCount[]> {
    if (!isNumbered(accepted)) {
      return this.#settle(await this.#deliver(accepted.confirmation, workFolder, run), workFolder, run, UNSAVED);
    }
    const { delivery, since } = accepted;
    const sheet = { processId: basename(run), sheetNumber: basename(delivery.folder), since };
    const saved = await this.mediator.request('GetSavedSheetRows', sheet);
    if (!saved) throw new Error('The job database does not answer');
    if (!saved.sheet) await this.#copy(delivery, run);
    return this.#settle(accepted, workFolder, run, saved);
  }
}

const writeNote = (run: string, note: ConfirmationNote) => replaceFile(join(run, CONFIRMATION), JSON.stringify(note));
const removeNote = (run: string) => rm(join(run, CONFIRMATION), { force: true });

/** Known before the sheet is delivered. */
async function partsOf(confirmation: NestingConfirmation): Promise<readonly NestedPartCount[]> {
  const { hotfolder, processId = '' } = confirmation;
  const workFolder = hotfolder || workFolderPath('hotfolder');
  try {
    return await partsOnSheet(confirmation, workFolder, runFolderPath(workFolder, processId));
  } catch {
    return []; // The delivery tells what is wrong.
  }
}

async function partsOnSheet(
  { requestedQuantities = {} }: NestingConfirmation,
  workFolder: string,
  run: string,
): Promise<NestedPartCount[]> {
  const counts = await countParts(join(run, `${basename(run)}_final.svg`));
  return describeParts(counts, requestedQuantities, workFolder);
}

/** In one step, so that no half a part is left in the queue; the folder goes with the job's. */
async function removeQueued(folder: string, grave: string): Promise<void> {
  try {
    await rename(folder, grave);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return;
    await rm(folder, { recursive: true, force: true }); // A file in it is open, or the folder lies on another disk.
  }
}
