import { join, parse } from 'node:path';
import { renameWhenFree } from '../../../node/files.ts';
import { messageOf } from '../../../shared/errors.ts';
import { orderIdentity } from '../../../shared/intake/orderIdentity.ts';
import { intakeFolderRef } from '../../../shared/intake/orderInfo.ts';
import type { IntakeOrderInfo, OrderIdentity, OriginalsPolicy } from '../../../shared/intake/receivedFile.ts';
import { intakeReceiveName } from '../../../shared/intake/receivedNames.ts';
import { config } from '../../../shared/mediator/Config.ts';
import type { PeerMessage } from '../../../shared/mediator/events.ts';
import { KeyedQueue, SerialQueue } from '../../../shared/serial.ts';
import { TaskPool } from '../../../shared/TaskPool.ts';
import type { CustomerFolders } from '../folders/CustomerFolders.ts';
import { uniqueIntakeName } from '../folders/freeNames.ts';
import { writeIntakeMemo } from '../folders/memoFile.ts';
import type { IntakeCore } from '../IntakeCore.ts';
import { storedKey } from '../jobs/resultRecord.ts';
import { intakeResultKey } from '../records/keys.ts';
import type { ReceivedFile, StepsAfterArrival } from '../steps.ts';
import { type AnnouncedFile, announcedFile } from './announcedFile.ts';
import { fetchPart } from './fetchPart.ts';
import { moveIntoFolder } from './moveIntoFolder.ts';
import { fetchPending } from './pendingFiles.ts';
import { reportIntakeStatus } from './reportIntakeStatus.ts';

interface Download extends AnnouncedFile {
  jobId: string;
  /** What the file is to be called. */
  fileName: string;
  targetDir: string;
  id: OrderIdentity | null;
  order: IntakeOrderInfo;
  policy: OriginalsPolicy;
  /** For the log: how we heard of it. */
  label: string;
}

interface ListedFile {
  source: PeerMessage;
  file: AnnouncedFile;
}

/** What is known of a file for as long as any download of it waits or runs: it may be announced several times. */
interface Claim {
  readonly announcements: Set<AnnouncedFile>;
  /** In order, or the web service could take a file for unfinished that is here. */
  readonly reports: SerialQueue;
  isFetching: boolean;
  isStored: boolean;
}

/** Brings the files that customers upload into their folders. */
export class CustomerDownloads {
  readonly #slots = new TaskPool(config.intakeMaxConcurrent);
  /** Those that were missed leave a slot to what is announced meanwhile. */
  readonly #slotsOfMissed = new TaskPool(Math.max(1, config.intakeMaxConcurrent - 1));
  readonly #claims = new Map<string, Claim>();
  readonly #names = new KeyedQueue();
  /** Files of a list that are still to come. */
  readonly #missed = new Map<string, AnnouncedFile>();
  /** Stored, or known to be, since a list was asked for: it may still name them. */
  #settledSinceAsked = new Set<string>();
  /** They are here, but the web service doesn't know: it lists them until it does. */
  readonly #untold = new Set<string>();
  /** The jobs of files that did not come, by the file's key. */
  readonly #failed = new Map<string, string>();

  constructor(
    private readonly core: IntakeCore,
    private readonly folders: CustomerFolders,
    private readonly next: StepsAfterArrival,
  ) {}

  /** Done when the download has ended. */
  async receive(message: PeerMessage): Promise<void> {
    const file = announcedFile(message);
    if (!file) return this.core.logger.warn('[R2Service] customer_intake: signed_url 없음 — skip');
    this.#claim(file);
    try {
      const baseDir = await this.folders.resolveIntakeDir();
      if (!baseDir) {
        return this.core.logger.error('[R2Service] customer_intake: 저장 경로/핫폴더 모두 없음 — 다운로드 skip');
      }
      const policy = await this.next.originalsPolicy(baseDir);
      await this.#run(await this.#add(message, file, baseDir, policy, 'customer_intake 다운로드'));
    } finally {
      this.#release(file);
    }
  }

  /** For a file that an earlier run has stored without telling the web service. */
  expectListed(key: string): void {
    this.#untold.add(key);
  }

  /**
   * Fetches what the web service still holds for us. It answers as soon as it knows how many files that are: a large one may
   * take hours, and others can be missed meanwhile. It never fails.
   */
  async checkPending(): Promise<{ listed: number; fetched: Promise<void> }> {
    const { logger } = this.core;
    const failed = (error: unknown) => logger.error('[R2Service] checkInitialIntakeDownloads 실패:', messageOf(error));
    try {
      this.#settledSinceAsked = new Set();
      const pending = await fetchPending(this.core);
      const files = pending.flatMap((source) => {
        const file = announcedFile(source);
        if (!file) logger.warn('[R2Service] intake 복구: signed_url 없음 — skip:', source['content_code']);
        return file && !this.#settledSinceAsked.has(file.key) && !this.#missed.has(file.key) ? { source, file } : [];
      });
      return { listed: pending.length, fetched: this.#fetchMissed(files).catch(failed) };
    } catch (error) {
      failed(error);
      return { listed: 0, fetched: Promise.resolve() };
    }
  }

  async #fetchMissed(files: readonly ListedFile[]): Promise<void> {
    for (const { file } of files) {
      this.#claim(file);
      this.#missed.set(file.key, file);
    }
    try {
      const stored = files.filter(({ file }) => this.#untold.has(file.key));
      for (const { file } of stored) await this.#reportDone(file);
      await this.#fetchListed(files.filter((each) => !stored.includes(each)));
    } finally {
      for (const { file } of files) this.#endMissed(file);
    }
  }

  #endMissed(file: AnnouncedFile): void {
    this.#release(file);
    if (this.#missed.get(file.key) === file) this.#missed.delete(file.key);
  }

  /** Every file is known before the first is fetched, so that the screens count them all from the start. */
  async #fetchListed(files: readonly ListedFile[]): Promise<void> {
    if (files.length === 0) return;
    const baseDir = await this.folders.resolveIntakeDir();
    if (!baseDir) return this.core.logger.error('[R2Service] intake 복구: 저장 경로 없음 — skip');
    const policy = await this.next.originalsPolicy(baseDir);
    const downloads = new Map<AnnouncedFile, Download>();
    for (const { source, file } of files) {
      try {
        downloads.set(file, await this.#add(source, file, baseDir, policy, 'intake 복구'));
      } catch (error) {
        this.core.logger.error('[R2Service] intake 복구 실패:', file.contentCode, messageOf(error));
      }
    }
    const fetch = async ([file, download]: [AnnouncedFile, Download]) => {
      await this.#run(download);
      this.#endMissed(file); // Announced from now on, it is wanted once more.
    };
    const all = [...downloads].map((each) =>
      this.#names.run(sharedName(each[1]), () => this.#slotsOfMissed.run(() => fetch(each))),
    );
    await Promise.all(all);
  }

  #claim(file: AnnouncedFile): void {
    const known = this.#claims.get(file.key);
    if (known) known.announcements.add(file);
    else {
      const reports = new SerialQueue();
      this.#claims.set(file.key, { announcements: new Set([file]), reports, isFetching: false, isStored: false });
    }
  }

  #release(file: AnnouncedFile): void {
    const claim = this.#claims.get(file.key);
    if (claim?.announcements.delete(file) && claim.announcements.size === 0) this.#claims.delete(file.key);
  }

  /** Settles everything that goes by the settings, so that one file never has two names or two policies. */
  async #add(
    source: Readonly<Record<string, unknown>>,
    file: AnnouncedFile,
    baseDir: string,
    policy: OriginalsPolicy,
    label: string,
  ): Promise<Download> {
    const { clientLabel, submittedAt, submitId, contentCode, cleanName } = file;
    const order = await this.folders.announcedOrder(source);
    const targetDir = await this.folders.targetDir(baseDir, clientLabel, submittedAt, order);
    const id = orderIdentity(order);
    const fileName = intakeReceiveName(cleanName, id);
    const intake = intakeFolderRef(clientLabel, submittedAt, order, submitId);
    const about = { file: fileName, folder: targetDir, intake, contentCode, origName: cleanName };
    const jobId = this.core.jobs.add('download', about);
    return { ...file, jobId, fileName, targetDir, id, order, policy, label };
  }

  #run(download: Download): Promise<void> {
    return this.#slots.run(() => this.#fetchOnce(download, this.#claims.get(download.key)!));
  }

  async #fetchOnce(download: Download, claim: Claim): Promise<void> {
    const { jobId, key, contentCode, qkId } = download;
    const { jobs, logger } = this.core;
    const report = (status: 'downloading' | 'failed') =>
      claim.reports.run(() => reportIntakeStatus(this.core, contentCode, status, qkId));
    if (claim.isStored) return jobs.drop(jobId);

    jobs.start(jobId);
    await report('downloading');
    if (claim.isFetching || claim.isStored) {
      logger.log('[R2Service] customer_intake 이미 진행 중 — skip:', key);
      return jobs.drop(jobId);
    }
    jobs.drop(this.#failed.get(key) ?? ''); // Else the file would count as failed although it is here.
    claim.isFetching = true;
    const stored = await this.#fetch(download).catch((error: NodeJS.ErrnoException) => ({ error }));
    claim.isFetching = false;
    if ('error' in stored) {
      logger.error(`[R2Service] ${download.label} 실패:`, messageOf(stored.error));
      this.#failed.set(key, jobId);
      this.core.unfinished.end(storedKey(this.core.results.run, { fileKey: jobId }));
      await report('failed');
      // Only the system's own failures have a code: then the file is here, and its folder is the trouble.
      return jobs.finish(jobId, 'failed', { reason: stored.error.code ?? 'not_fetched' });
    }

    claim.isStored = true;
    this.#settledSinceAsked.add(key);
    const { ref, filePath } = stored;
    logger.log(`[R2Service] ${download.label} 완료:`, {
      submit_id: download.submitId,
      content_code: contentCode,
      file: filePath,
    });
    jobs.update(jobId, { file: ref.file, path: filePath });
    await this.core.results.save(intakeResultKey(download.submitId, download.targetDir));
    await this.core.unfinished.change(ref, { from: '' });
    await this.#reportDone(download);
    if (!this.#untold.has(key)) void this.core.unfinished.change(ref, { untoldKey: '' });
    this.next.receive(stored); // Before the job ends, or its batch could end in between.
    jobs.finish(jobId, 'done');
  }

  #reportDone({ key, contentCode, qkId }: AnnouncedFile): Promise<void> {
    return this.#claims.get(key)!.reports.run(async () => {
      const isKnown = await reportIntakeStatus(this.core, contentCode, 'done', qkId);
      if (isKnown) this.#untold.delete(key);
      else this.#untold.add(key);
      this.#settledSinceAsked.add(key);
    });
  }

  async #fetch(download: Download): Promise<ReceivedFile> {
    const { key, fileName, targetDir, memo, submittedAt, order } = download;
    const part = await fetchPart(download, this.core.logger);
    // Once the file is here nobody asks for it again: what isn't written by then is lost in a crash.
    const writeMemo = () => writeIntakeMemo(this.core, targetDir, memo, submittedAt);
    const note = await writeMemo();
    if (order.reaccept) await this.folders.markReacceptFolder(targetDir, order.reaccept);
    const placed = (name: string) => receivedFile(download, join(targetDir, name), name);
    const name = await moveIntoFolder(this.core, part, targetDir, async (file) => {
      const free = await uniqueIntakeName(targetDir, fileName);
      await this.core.unfinished.begin({ ...placed(free), untoldKey: key, from: file });
      await renameWhenFree(file, join(targetDir, free));
      return free;
    });
    if (!note) await writeMemo(); // The folder may have been out of reach until just now.
    return placed(name);
  }
}

/** Files for which this is the same get their numbers in the order in which they were announced. */
function sharedName({ targetDir, fileName }: Download): string {
  return join(targetDir, parse(fileName).name).toLowerCase();
}

function receivedFile(download: Download, filePath: string, file: string): ReceivedFile {
  const { jobId, targetDir, contentCode, submitId, clientLabel, submittedAt, id, order, policy, cleanName } = download;
  const intake = intakeFolderRef(clientLabel, submittedAt, order, submitId);
  const ref = { fileKey: jobId, file, folder: targetDir, intake, contentCode, origName: cleanName };
  return { filePath, targetDir, contentCode, submitId, id, order, clientLabel, ref, policy };
}
