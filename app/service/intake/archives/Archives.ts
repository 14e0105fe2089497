import { inTurns } from '../../../node/inTurns.ts';
import { messageOf } from '../../../shared/errors.ts';
import { sanitizeFileName } from '../../../shared/intake/cleanNames.ts';
import { isIntakePdfName } from '../../../shared/intake/madeNames.ts';
import { SerialQueue } from '../../../shared/serial.ts';
import { inspectionOf } from '../dispatchFile.ts';
import type { IntakeCore } from '../IntakeCore.ts';
import type { Originals } from '../originals/Originals.ts';
import { intakeRecordPath, memberRecordPaths } from '../records/inspectRecord.ts';
import { refResultKey } from '../records/keys.ts';
import type { ArchiveMember, InspectionOrder, ReceivedFile } from '../steps.ts';
import { type Reach, workWithinReach } from '../workWithinReach.ts';
import { ArchiveStopped, reasonOf } from './ArchiveStopped.ts';
import { finishArchive } from './finishArchive.ts';
import { MemberFiles } from './MemberFiles.ts';
import { countsOf, type OpenArchive, openArchive, type UnpackedArchive, unzipSummary } from './openArchive.ts';
import { listArchive, type UnpackedFile, unpackArchive } from './unpackArchive.ts';
import { wasUnpacked } from './wasUnpacked.ts';

/** A new job sets off as much work again before others get their turn. */
const ADDING_MS = 15;

/**
 * Unpacks customers' archives into their folders, one after another, and follows each until its last file is done. Then
 * the archive itself is put away and reported.
 */
export class Archives {
  readonly #unpacking = new SerialQueue();
  readonly #finishing = new SerialQueue();
  /** Those whose files are being worked on. */
  readonly #open = new Set<OpenArchive>();

  constructor(
    private readonly core: IntakeCore,
    private readonly originals: Originals,
    private readonly next: {
      inspect(order: InspectionOrder): void;
      /** Tells the web service of an archive. Nobody waits for it. */
      sendSummary(recordPath: string): void;
    },
  ) {}

  /** Clears up after an application that was killed while it unpacked. */
  async start(): Promise<void> {
    await MemberFiles.tidyUp(this.core).catch((error) => {
      this.core.logger.warn('[R2Service] 중단된 압축 해제 정리 실패:', messageOf(error));
    });
  }

  /** Done when the archive is unpacked, or known not to be. It never fails. */
  async queue(zip: ReceivedFile): Promise<void> {
    const jobId = this.#addJob(zip);
    const process = (reach: Reach) => this.#process(zip, jobId, reach);
    await this.#release(await workWithinReach(this.core, this.#unpacking, zip, process));
  }

  /** For an archive that was unpacked when the application ended: it waits for its files that were not done then. */
  async reopen(zip: ReceivedFile, unpacked: UnpackedArchive, files: readonly ReceivedFile[]): Promise<void> {
    const archive: OpenArchive = {
      ...unpacked,
      zip,
      jobId: this.#addJob(zip),
      pending: files.length + 1,
      memberRecords: await memberRecordPaths(unpacked.recordBase),
    };
    this.#open.add(archive);
    for (const file of files) file.archive!.ended = this.#whenEnded(archive);
    this.core.jobs.finish(archive.jobId, 'done', unzipSummary(archive));
    await this.#release(archive);
  }

  #addJob({ ref: { fileKey, file, intake }, targetDir: folder, filePath: path }: ReceivedFile): string {
    return this.core.jobs.add('unzip', { fileKey, file, intake, folder, path });
  }

  async #process(zip: ReceivedFile, jobId: string, reach: Reach): Promise<OpenArchive> {
    this.core.jobs.start(jobId, 'list');
    const archive = await openArchive(this.core, zip, jobId);
    try {
      archive.already = await this.#isKnown(zip.contentCode);
      if (!archive.already) await this.#handOn(archive, await this.#unpack(archive));
    } catch (error) {
      if (!this.#open.has(archive)) await reach.confirm();
      archive.code = error instanceof ArchiveStopped ? error.code : 'archive_failed';
      archive.reason = reasonOf(error);
      archive.pending = 1;
    }
    return archive;
  }

  async #isKnown(contentCode: string | null): Promise<boolean> {
    if (!contentCode) return false;
    const isOpen = [...this.#open].some(({ zip }) => zip.contentCode === contentCode);
    return isOpen || wasUnpacked(contentCode);
  }

  async #unpack(archive: OpenArchive): Promise<UnpackedFile[]> {
    const listing = await listArchive(archive.zip.filePath);
    archive.skippedBy = listing.skipped;
    archive.totalSize = listing.total_size;
    return unpackArchive(this.core, archive.zip, listing, (done, total) =>
      this.core.jobs.progress(archive.jobId, 'extract', done, total),
    );
  }

  async #handOn(archive: OpenArchive, files: readonly UnpackedFile[]): Promise<void> {
    this.#open.add(archive);
    archive.pdf = files.filter(({ name }) => isIntakePdfName(name)).length;
    archive.pending += archive.pdf; // All of them, before the first can end.
    const names = files.map(({ entryName, name }) => sanitizeFileName(entryName) || name);
    const turn = inTurns(ADDING_MS);
    const toInspect: ReceivedFile[] = [];
    for (const [index, file] of files.entries()) {
      const received = this.#receive(archive, file, index, names);
      if (isIntakePdfName(file.name)) toInspect.push(received);
      else void this.core.results.markProcessed(received.ref);
      await turn();
    }
    if (archive.pdf === 0) archive.code = 'archive_no_pdf';
    // Before the archive counts as unpacked: files that are not inspected stand only in the results.
    await this.core.results.save(refResultKey(archive.zip.ref));
    await this.core.unfinished.unpacked(archive.zip, archive, toInspect);
    for (const file of toInspect) {
      this.next.inspect(inspectionOf(file));
      await turn();
    }
    this.core.jobs.finish(archive.jobId, 'done', unzipSummary(archive));
    this.core.logger.log('[R2Service] 압축 해제:', { ...countsOf(archive), bytes: archive.totalSize });
  }

  /** From here on an unpacked file is a received one. */
  #receive(
    archive: OpenArchive,
    { name, path, nested }: UnpackedFile,
    index: number,
    names: readonly string[],
  ): ReceivedFile {
    const { jobs } = this.core;
    const { zip } = archive;
    const about = {
      file: name,
      folder: zip.targetDir,
      intake: zip.ref.intake,
      contentCode: zip.contentCode,
      origName: names[index]!,
    };
    const fileKey = jobs.add('download', { ...about, path });
    jobs.update(fileKey, { summary: { fromArchive: zip.ref.file } });
    const ref = { ...about, fileKey };
    archive.members.push(name);
    if (nested) archive.nested.push(name);
    jobs.finish(fileKey, 'done', null, { file: name, path });
    // Without an id of their own: the web service hears of the archive as a whole.
    return { ...zip, filePath: path, contentCode: null, ref, archive: this.#memberOf(archive, index, names) };
  }

  #memberOf(archive: OpenArchive, index: number, names: readonly string[]): ArchiveMember {
    const { zip, startedAt, recordBase } = archive;
    const { contentCode, ref, filePath } = zip;
    return {
      contentCode,
      index,
      zipName: ref.file,
      zipRecordPath: contentCode && intakeRecordPath(contentCode, filePath, new Date(startedAt)),
      recordBase,
      names,
      ended: this.#whenEnded(archive),
    };
  }

  #whenEnded(archive: OpenArchive): NonNullable<ArchiveMember['ended']> {
    return (recordPath) => {
      if (recordPath) archive.memberRecords.push(recordPath);
      void this.#release(archive);
    };
  }

  /** The archive is finished once it is unpacked and the last of its files has been inspected. */
  async #release(archive: OpenArchive): Promise<void> {
    archive.pending -= 1;
    if (archive.pending !== 0) return;
    const finish = (reach: Reach) => finishArchive(this.core, this.originals, archive, this.next.sendSummary, reach);
    await workWithinReach(this.core, this.#finishing, archive.zip, finish);
    this.#open.delete(archive);
  }
}
