import { messageOf } from '../../../shared/errors.ts';
import { sanitizeFileName } from '../../../shared/intake/cleanNames.ts';
import { isIntakePdfName } from '../../../shared/intake/madeNames.ts';
import { SerialQueue } from '../../../shared/serial.ts';
import { inTurns } from '../../base/inTurns.ts';
import { inspectionOf } from '../dispatchFile.ts';
import type { IntakeCore } from '../IntakeCore.ts';
import type { Originals } from '../originals/Originals.ts';
import { intakeRecordPath } from '../records/inspectRecord.ts';
import { refResultKey } from '../records/keys.ts';
import type { ArchiveMember, InspectionOrder, ReceivedFile } from '../steps.ts';
import { ArchiveStopped, reasonOf } from './ArchiveStopped.ts';
import { finishArchive } from './finishArchive.ts';
import { MemberFiles } from './MemberFiles.ts';
import { countsOf, type OpenArchive, openArchive, unzipSummary } from './openArchive.ts';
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
  queue(zip: ReceivedFile): Promise<void> {
    const { fileKey, file, intake } = zip.ref;
    const about = { fileKey, file, intake, folder: zip.targetDir, path: zip.filePath };
    const jobId = this.core.jobs.add('unzip', about);
    return this.#unpacking.run(() => this.#process(zip, jobId));
  }

  async #process(zip: ReceivedFile, jobId: string): Promise<void> {
    this.core.jobs.start(jobId, 'list');
    const archive = await openArchive(this.core, zip, jobId);
    try {
      archive.already = await this.#isKnown(zip.contentCode);
      if (!archive.already) await this.#handOn(archive, await this.#unpack(archive));
    } catch (error) {
      archive.code = error instanceof ArchiveStopped ? error.code : 'archive_failed';
      archive.reason = reasonOf(error);
      archive.pending = 1;
    }
    await this.#release(archive);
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
    for (const [index, file] of files.entries()) {
      this.#receive(archive, file, index, names);
      await turn();
    }
    if (archive.pdf === 0) archive.code = 'archive_no_pdf';
    this.core.jobs.finish(archive.jobId, 'done', unzipSummary(archive));
    this.core.logger.log('[R2Service] 압축 해제:', { ...countsOf(archive), bytes: archive.totalSize });
  }

  /** From here on an unpacked file is a received one. */
  #receive(archive: OpenArchive, { name, path, nested }: UnpackedFile, index: number, names: readonly string[]): void {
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
    archive.members.push(ref);
    if (nested) archive.nested.push(name);
    if (isIntakePdfName(name)) {
      // Without an id of their own: the web service hears of the archive as a whole.
      const order = inspectionOf({ ...zip, filePath: path, contentCode: null, ref });
      this.next.inspect({ ...order, archive: this.#memberOf(archive, index, names) });
    }
    jobs.finish(fileKey, 'done', null, { file: name, path });
  }

  #memberOf(archive: OpenArchive, index: number, names: readonly string[]): ArchiveMember {
    const { contentCode, ref } = archive.zip;
    return {
      contentCode,
      index,
      zipName: ref.file,
      zipRecordPath: contentCode && intakeRecordPath(contentCode, archive.zip.filePath, archive.startedAt),
      names,
      recordBase: contentCode ?? `${refResultKey(ref)}_${ref.fileKey}`,
      ended: (recordPath) => {
        if (recordPath) archive.memberRecords.push(recordPath);
        void this.#release(archive);
      },
    };
  }

  /** The archive is finished once it is unpacked and the last of its files has been inspected. */
  async #release(archive: OpenArchive): Promise<void> {
    archive.pending -= 1;
    if (archive.pending !== 0) return;
    await this.#finishing.run(() => finishArchive(this.core, this.originals, archive, this.next.sendSummary));
    this.#open.delete(archive);
  }
}
