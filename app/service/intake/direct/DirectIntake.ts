import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import { askFolder, onceWithinReach } from '../../../node/askFolder.ts';
import { copyErrorCode } from '../../../node/copyDestination.ts';
import { makeFolder } from '../../../node/files.ts';
import { inTurns } from '../../../node/inTurns.ts';
import { runtime } from '../../../node/runtime.ts';
import { messageOf } from '../../../shared/errors.ts';
import { sanitizeFileName } from '../../../shared/intake/cleanNames.ts';
import {
  DIRECT_MAX_FILES,
  type DirectAddResult,
  directDiskNeed,
  directNeedsConfirm,
  directWorkDiskNeed,
  sameDriveRoot,
} from '../../../shared/intake/directIntake.ts';
import type { IntakeRef } from '../../../shared/intake/intakeJobs.ts';
import { utcStamp } from '../../../shared/intake/localTime.ts';
import { intakeFolderRef } from '../../../shared/intake/orderInfo.ts';
import type { OriginalsPolicy } from '../../../shared/intake/receivedFile.ts';
import { intakeReceiveName } from '../../../shared/intake/receivedNames.ts';
import { SerialQueue } from '../../../shared/serial.ts';
import type { CustomerIntakeSettings } from '../../../shared/settings/customerIntake.ts';
import { intakeSubdir } from '../folders/layout.ts';
import { freeBytesNear } from '../freeBytes.ts';
import type { IntakeCore } from '../IntakeCore.ts';
import { directKey } from '../records/keys.ts';
import type { StepsAfterArrival } from '../steps.ts';
import { copyIntoBatch, removeTemporaryCopies } from './copyIntoBatch.ts';
import { DirectBatches, type DirectBatchRecord } from './DirectBatches.ts';
import { DirectUsage } from './DirectUsage.ts';
import { checkDirectFiles, type DirectFile } from './directFiles.ts';
import { directBase, directFolderName, managedFolders } from './directFolders.ts';

/** A new job sets off as much work again before others get their turn. */
const ADDING_MS = 15;

interface Batch {
  id: string;
  folder: string;
  intake: IntakeRef;
  policy: OriginalsPolicy;
  files: readonly BatchFile[];
}

interface BatchFile {
  jobId: string;
  /** The user's own file, which is only read. */
  source: string;
  cleanName: string;
  /** What the copy is to be called. */
  wanted: string;
}

/** Files that the user puts in by hand. They are copied, and the copies go the way of customers' files. */
export class DirectIntake {
  readonly batches: DirectBatches;
  readonly #usage: DirectUsage;
  readonly #copying = new SerialQueue();

  constructor(
    private readonly core: IntakeCore,
    private readonly next: StepsAfterArrival,
  ) {
    this.batches = new DirectBatches(core);
    this.#usage = new DirectUsage(core, this.batches);
  }

  /** Clears up after the last run. What it did not copy is not copied now: the user puts it in again. */
  async start(): Promise<void> {
    void this.#removeTemporaryCopies(await this.batches.recent());
    await this.#usage.reportEnded();
  }

  /** Nobody waits for that: a share that is gone can take minutes to say so, for each folder. */
  async #removeTemporaryCopies(batches: readonly DirectBatchRecord[]): Promise<void> {
    let copies = 0;
    for (const { folder } of batches) copies += await removeTemporaryCopies(folder);
    if (copies > 0) this.core.logger.log('[R2Service] 직접 접수 임시 복사본 정리:', copies);
  }

  /** Takes the files in as one batch, or says why not. They are copied later, behind those of earlier batches. */
  async add(paths: readonly (string | null)[], { confirmed = false } = {}): Promise<DirectAddResult> {
    const settings = await this.core.settings();
    const base = directBase(settings);
    const { accepted, rejected, foldersOnly } = await checkDirectFiles(paths, await managedFolders(settings));
    const count = accepted.length;
    const bytes = accepted.reduce((sum, { size }) => sum + size, 0);

    if (count === 0) return { accepted: 0, rejected, error: foldersOnly ? 'folder' : 'none' };
    if (count > DIRECT_MAX_FILES) {
      const codes = { ...rejected, too_many: count };
      return { accepted: 0, rejected: codes, error: 'too_many', count, max: DIRECT_MAX_FILES };
    }
    const lack = await lackOfSpace(base, bytes, settings);
    if (lack) return { accepted: 0, rejected: { ...rejected, disk: count }, error: 'disk', ...lack };
    if (directNeedsConfirm(count) && !confirmed) return { accepted: 0, rejected, needConfirm: true, count, bytes };

    const now = new Date();
    const folderName = await directFolderName(this.core, settings);
    const folder = intakeSubdir(base, folderName, utcStamp(now), null);
    try {
      await askFolder(folder, () => makeFolder(folder));
    } catch (error) {
      this.core.logger.warn('[R2Service] 직접 접수 폴더를 만들지 못함:', messageOf(error));
      return { accepted: 0, rejected, error: 'save_folder', why: copyErrorCode(error) };
    }

    const batch = await this.#makeBatch({ base, folder, folderName, now }, accepted, settings);
    this.core.logger.log('[R2Service] 직접 접수:', { id: batch.id, files: count, rejected, bytes });
    void this.#copying.run(() => this.#copy(batch));
    return { accepted: count, rejected, folder, id: batch.id };
  }

  /** The record is stored before the first file is copied: what a stop leaves undone shows as interrupted. */
  async #makeBatch(
    { base, folder, folderName, now }: { base: string; folder: string; folderName: string; now: Date },
    accepted: readonly DirectFile[],
    { outlineCopy }: CustomerIntakeSettings,
  ): Promise<Batch> {
    const { jobs, results } = this.core;
    const id = randomUUID();
    const policy = await this.next.originalsPolicy(base);
    const intake = {
      ...intakeFolderRef(folderName, utcStamp(now), null, null),
      source: 'direct',
      direct_id: id,
    } as const;

    const files: BatchFile[] = [];
    const formats = { pdf: 0, ai: 0, zip: 0 };
    const turn = inTurns(ADDING_MS);
    for (const { path, name, ext } of accepted) {
      const cleanName = sanitizeFileName(name) || `file${ext}`;
      const wanted = intakeReceiveName(cleanName, null);
      const jobId = jobs.add('download', { file: wanted, folder, intake, origName: cleanName });
      files.push({ jobId, source: path, cleanName, wanted });
      formats[ext.slice(1) as keyof typeof formats] += 1;
      await turn();
    }
    await results.setDirect(directKey(id), {
      id,
      at: now.toISOString(),
      files: files.length,
      formats,
      outline: outlineCopy,
      logged: false,
    });
    await results.flush();
    return { id, folder, intake, policy, files };
  }

  async #copy(batch: Batch): Promise<void> {
    const batchNames = batch.files.map(({ cleanName }) => cleanName);
    for (const file of batch.files) await this.#receive(batch, file, batchNames);
  }

  async #receive({ id, folder, intake, policy }: Batch, file: BatchFile, batchNames: readonly string[]): Promise<void> {
    const { jobs, logger } = this.core;
    const { jobId, source, cleanName, wanted } = file;
    jobs.start(jobId);
    try {
      const copy = () => copyIntoBatch(this.core, source, folder, wanted);
      const name = await onceWithinReach(policy.baseDir, copy);
      const path = join(folder, name);
      this.next.receive({
        filePath: path,
        targetDir: folder,
        contentCode: null,
        submitId: null,
        id: null,
        order: {},
        clientLabel: intake.client_label,
        ref: { fileKey: jobId, file: name, folder, intake, contentCode: null, origName: cleanName },
        policy,
        batchNames,
      });
      jobs.finish(jobId, 'done', null, { file: name, path });
    } catch (error) {
      const reason = (error as NodeJS.ErrnoException).code ?? 'copy_failed';
      logger.warn('[R2Service] 직접 접수 복사 실패:', { id, reason });
      jobs.finish(jobId, 'failed', { code: 'copy_failed', reason });
    }
  }
}

/** What the batch needs where there is too little: in the save folder, or where outline copies are made. */
async function lackOfSpace(base: string, bytes: number, { outlineCopy }: CustomerIntakeSettings) {
  const need = directDiskNeed(bytes);
  const free = await freeBytesNear(base);
  if (free !== null && free < need) return { need, free, where: 'save' as const };

  const workFolder = join(runtime().userDataDir, 'intake-outline');
  if (!outlineCopy || sameDriveRoot(base, workFolder)) return null;
  const workNeed = directWorkDiskNeed(bytes);
  const workFree = await freeBytesNear(workFolder);
  return workFree !== null && workFree < workNeed ? { need: workNeed, free: workFree, where: 'work' as const } : null;
}
