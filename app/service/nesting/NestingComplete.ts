import { readdir, rename, rm } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { ACCESS_TIMEOUT_MS } from '../../node/askFolder.ts';
import { messageOf } from '../../shared/errors.ts';
import { translateFailReason } from '../../shared/failReasons.ts';
import { t } from '../../shared/i18n/i18n.ts';
import type { Answer, NestedPartCount, Payload, Responds } from '../../shared/mediator/events.ts';
import type { NestingConfirmation } from '../../shared/nest/nestingResult.ts';
import { answerWithin } from '../../shared/timeLimit.ts';
import { Service } from '../base/Service.ts';
import { createLogger } from '../base/ServiceLogger.ts';
import { tellWhenLate } from '../base/tellWhenLate.ts';
import { workFolderPath } from '../settings/workFolders.ts';
import { sendOnItsWay } from './acceptedSheets.ts';
import { type ConfirmationNote, type Confirmed, isNumbered, readNote, writeNote } from './confirmationNote.ts';
import { countParts, describeParts } from './confirmedParts.ts';
import { FailureToTell } from './FailureToTell.ts';
import { isSticker } from './jobSettings.ts';
import { outputBase } from './outputNames.ts';
import { queuedFolderPath, runFolderPath, withRunFolder } from './runFolder.ts';
import { bringOut, giveUp } from './sheetDelivery.ts';
import { readLayerRecord } from './sheetPdfs.ts';
import { tryAfterStart } from './tryAfterStart.ts';

/** How long the engine may take to let go of the sheet's files. */
const LET_GO_MS = 500;

type SavedRows = Answer<'GetSavedSheetRows'>;

const UNSAVED: SavedRows = { sheet: false, parts: false };

const log = createLogger('NestingComplete');

/**
 * Brings an accepted sheet into the output folder, records its parts and takes those that are done off the queue.
 * What was begun when the application ended is finished at the next start.
 */
export class NestingComplete
  extends Service
  implements Responds<'DatabaseOpened' | 'NestingCompleteConfirmed' | 'NestingStickerCompleteConfirmed'>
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

  /** What was left can only be finished now. */
  async respondToDatabaseOpened({ spot }: Payload<'DatabaseOpened'>): Promise<void> {
    if (spot === 'jobs') await this.start();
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
        const confirmed = await this.#deliver({ confirmation }, workFolder, run).catch(async (error) => {
          await giveUp(run);
          throw error;
        });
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

  async #deliver(
    accepted: ConfirmationNote,
    workFolder: string,
    run: string,
    tryIt = (step: () => Promise<Confirmed>) => step(),
  ): Promise<Confirmed> {
    const { productType } = accepted.confirmation;
    const folder = isNumbered(accepted) ? accepted.delivery.folder : await outputBase(workFolder, productType);
    return tellWhenLate(
      this.mediator,
      'output',
      folder,
      tryIt(() => bringOut(workFolder, run)),
    );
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
      const accepted = await readNote(run);
      if (!accepted) return; // The job was never confirmed.
      log.log(`Finishing the confirmation of ${processId}`);
      await sendOnItsWay(partsOf(accepted.confirmation), this.#finish(accepted, workFolder, run));
    } catch (error) {
      log.error(`The confirmation of ${processId} could not be finished: ${messageOf(error)}`);
    }
  }

  /** Without the database it fails, and is begun again when that has opened: until then no list offers the parts. */
  async #finish(accepted: ConfirmationNote, workFolder: string, run: string): Promise<readonly NestedPartCount[]> {
    const sheet = isNumbered(accepted) ? accepted : null;
    const sheetNumber = sheet ? basename(sheet.delivery.folder) : '';
    const question = { processId: basename(run), sheetNumber, since: sheet?.since ?? '' };
    const saved = await this.mediator.request('GetSavedSheetRows', question);
    if (!saved) throw new Error('The job database does not answer');
    const confirmed = saved.sheet ? sheet : await this.#deliverLeft(accepted, workFolder, run);
    return confirmed ? this.#settle(confirmed, workFolder, run, saved) : [];
  }

  /** Null: it can't be saved. Its parts are free again, and the user hears of it whenever he comes. */
  async #deliverLeft(accepted: ConfirmationNote, workFolder: string, run: string): Promise<Confirmed | null> {
    try {
      return await this.#deliver(accepted, workFolder, run, tryAfterStart);
    } catch (error) {
      log.error(`${basename(run)}: the sheet could not be delivered after a restart: ${messageOf(error)}`);
    }
    const { jobId = basename(run), productType = '' } = accepted.confirmation;
    const folder = await outputBase(workFolder, productType);
    const files = (await partsOf(accepted.confirmation)).map(({ originalName }) => originalName);
    await this.mediator.request('KeepUntilRead', {
      spot: isSticker(productType) ? 'hotfolder-sticker-unsaved' : 'hotfolder-unsaved',
      trouble: { kind: 'sheetsUnsaved', folder, files, about: [jobId] },
    });
    await giveUp(run);
    return null;
  }
}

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
