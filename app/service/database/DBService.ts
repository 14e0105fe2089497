/*
 * Answers the bus events about jobs, sheets and web orders by running prepared SQL statements on
 * one database file. The file has to be opened by start or initDb before any operation runs, and
 * stop closes it. The operations fill in defaults, turn missing rows into null and decide whether
 * a failure is thrown or told in the answer; the SQL itself lives in the prepared statements. They
 * run synchronously, so a result is there as soon as the call returns.
 */
import type { NestingSheetRow } from '../../shared/channels/index.ts';
import { messageOf } from '../../shared/errors.ts';
import type { JobRow } from '../../shared/jobs.ts';
import type {
  Answer,
  CompletedDownload,
  NestingRecord,
  NestingSheetInfo,
  OrderFacts,
  Payload,
  Responds,
  SheetRowsQuestion,
} from '../../shared/mediator/events.ts';
import { Service } from '../base/Service.ts';
import { createJobSchema } from './jobSchema.ts';
import { type NewDownload, type NewJob, prepareJobStatements } from './jobStatements.ts';
import { ServiceDatabase } from './ServiceDatabase.ts';

type JobId = { job_id: string };
/**
 * The error text is optional: a refused download gives none and leaves its reason in the log.
 */
type Outcome = { ok: true } | { ok: false; error?: string };

/**
 * The job database: which preparation steps of a part are finished and why one failed, the facts of downloaded web
 * orders, and what was placed on which sheet. The job folders on disk stay the record of the parts themselves.
 */
export class DBService
  extends Service
  implements
    Responds<
      | 'InsertAddJobToDB'
      | 'InsertAddJob'
      | 'CompletePdfToPng'
      | 'CompletePdfToSvg'
      | 'CompleteSvgToFlatten'
      | 'CompleteImageRembg'
      | 'UpdateJobOutputPath'
      | 'UpdateJobVerifyStatus'
      | 'GetJobData'
      | 'GetRembgDoneJobIds'
      | 'GetNestingData'
      | 'GetImageJobsForRembg'
      | 'GetNestedUuids'
      | 'GetRemainingCopies'
      | 'GetSavedSheetRows'
      | 'SaveNestingSheetInfo'
      | 'SaveNestingRecord'
      | 'GetNestingSheetInfoByDate'
      | 'R2DownloadComplete'
      | 'GetR2DownloadByFileName'
    >
{
  readonly #db = new ServiceDatabase(this, 'jobs', {
    fileName: 'moxtrel_qk.db',
    // The logger is read when the schema is made, not when this field is set up.
    createSchema: (db) => createJobSchema(db, this.logger),
    prepare: prepareJobStatements,
  });

  override async start(): Promise<void> {
    this.initDb();
  }

  override async stop(): Promise<void> {
    this.#db.close();
  }

  initDb(): void {
    this.#db.open();
  }

  // ---- Jobs -----------------------------------------------------------------------------------

  addJob(job: NewJob): { ok: true } {
    this.#statements.addJob.run(job);
    return { ok: true };
  }

  /** Takes the next waiting job, the most urgent and then the oldest first. */
  pickQueued(): Pick<JobRow, 'job_id' | 'folder_path'> | null {
    // Picking also takes the job out of the queue, so a second call gives the next one. It is no
    // way to peek.
    return this.#statements.pickQueued.get() ?? null;
  }

  /**
   * Also serves a job that is reported again: the zeros below hold for a new row, while an
   * existing one keeps its finished steps, output path and time of creation. Its state returns to
   * queued and its failure mark is cleared. Priority 5 leaves room for more urgent jobs, as lower
   * numbers go first.
   */
  respondToInsertAddJobToDB({ payload }: Payload<'InsertAddJobToDB'>): void {
    try {
      this.addJob({
        job_id: payload.job_id,
        tenant: '',
        state: 'queued',
        file_name: payload.original_name,
        file_type: payload.source_type,
        is_rembg: 0,
        is_svg: 0,
        is_png: 0,
        is_flatten: 0,
        priority: 5,
        ticket_path: payload.ticket,
        folder_path: payload.queued_dir,
      });
    } catch (error) {
      this.logger.error(`[DBService] Job ${payload.job_id} was not registered: ${messageOf(error)}`);
      // Passed on after logging, so that the sender does not take the job for registered.
      throw error;
    }
  }

  /** An event of earlier versions: noted, and nothing else. */
  respondToInsertAddJob(): void {
    this.logger.log('[DBService] InsertAddJob');
  }

  /**
   * The answer says that the statement ran. The number of changed rows is not looked at, here and
   * in the other operations that finish a step.
   */
  respondToCompletePdfToPng({ job_id }: JobId): Outcome {
    this.#statements.markPng.run(job_id);
    return { ok: true };
  }

  respondToCompletePdfToSvg({ job_id }: JobId): Outcome {
    this.#statements.markSvg.run(job_id);
    return { ok: true };
  }

  respondToCompleteSvgToFlatten({ job_id }: JobId): Outcome {
    this.#statements.markFlatten.run(job_id);
    return { ok: true };
  }

  respondToCompleteImageRembg({ job_id }: JobId): Outcome {
    this.#statements.markRembg.run(job_id);
    return { ok: true };
  }

  respondToUpdateJobOutputPath({ job_id, output_path }: Payload<'UpdateJobOutputPath'>): Outcome {
    this.#statements.setOutputPath.run({ job_id, output_path });
    return { ok: true };
  }

  /** Marks a job with a failure or warning, or clears its mark. */
  respondToUpdateJobVerifyStatus(mark: Payload<'UpdateJobVerifyStatus'>): Outcome {
    if (!mark?.job_id) return { ok: false, error: 'job_id required' };
    // The defaults cover missing fields, and the fallback to an empty text below also covers null.
    // With just a job_id both become empty, which clears the mark.
    const { job_id, verify_status: status = '', options_json: text = '' } = mark;
    try {
      this.#statements.setVerifyStatus.run({ job_id, status: status || '', text: text || '' });
      this.logger.log(`[DBService] Job ${job_id} marked "${status}": ${text}`);
      return { ok: true };
    } catch (error) {
      this.logger.error(`[DBService] Job ${job_id} was not marked: ${messageOf(error)}`);
      // Unlike a failed registration, a failed mark is told in the answer and does not throw.
      return { ok: false, error: messageOf(error) };
    }
  }

  respondToGetJobData({ job_id }: JobId): JobRow | null {
    return this.#statements.job.get(job_id) ?? null;
  }

  respondToGetRembgDoneJobIds(): string[] {
    return this.#statements.rembgDoneIds.all();
  }

  respondToGetNestingData(): Answer<'GetNestingData'> {
    return this.#statements.preparedJobs.all();
  }

  respondToGetImageJobsForRembg(): Answer<'GetImageJobsForRembg'> {
    return this.#statements.imagesToCutOut.all();
  }

  // ---- Nesting history ------------------------------------------------------------------------

  /** The parts of which every requested copy has been placed, over all sheets. */
  respondToGetNestedUuids(question?: { among: string[] }): string[] {
    // Only a missing list asks for all parts. An empty list is still a list and asks about none.
    if (!question?.among) return this.#statements.fullyNestedParts.all();
    // The list travels as one JSON text, so a single prepared statement serves any number of
    // parts.
    return this.#statements.fullyNestedAmong.all(JSON.stringify(question.among));
  }

  /**
   * A part with 3 of 5 copies placed gives 2. Complete parts and parts never placed have no key,
   * so a missing key does not tell which of the two it is.
   */
  respondToGetRemainingCopies({ among }: { among: string[] }): Record<string, number> {
    const parts = this.#statements.remainingCopies.all(JSON.stringify(among));
    return Object.fromEntries(parts.map(({ uuid, remaining }) => [uuid, remaining]));
  }

  respondToGetSavedSheetRows(question: SheetRowsQuestion): Answer<'GetSavedSheetRows'> {
    // The statement has to give a row for every question, even when nothing was saved; without
    // one, taking it apart would throw.
    const { sheet, parts } = this.#statements.savedSheetRows.get(question)!;
    // SQLite has no booleans and answers with 1 or 0.
    return { sheet: sheet === 1, parts: parts === 1 };
  }

  /**
   * Figures that are missing become 0 and texts become empty. The process and the sheet number get
   * no default: without them the insert fails and the error reaches the caller.
   */
  respondToSaveNestingSheetInfo(sheet: NestingSheetInfo): void {
    const { processId, sheetNumber, totalParts, totalGroups, durationMs, productType } = sheet;
    this.#statements.addSheet.run({
      process_id: processId,
      sheet_number: sheetNumber,
      total_parts: totalParts || 0,
      total_groups: totalGroups || 0,
      duration_ms: durationMs || 0,
      output_path: sheet.outputPath || '',
      bin_width: sheet.binWidth || 0,
      bin_height: sheet.binHeight || 0,
      product_type: productType || '',
    });
    // A test compares this message word for word, so a change here needs one there.
    this.logger.info(
      `[DBService] 네스팅 시트 정보 저장: process=${processId}, sheet=${sheetNumber}, parts=${totalParts || 0}, ` +
        `groups=${totalGroups || 0}, duration=${durationMs || 0}ms, productType=${productType || ''}`,
    );
  }

  respondToSaveNestingRecord({ processId, sheetNumber, parts }: NestingRecord): void {
    // A sheet without parts writes no row and no log line.
    if (!Array.isArray(parts) || parts.length === 0) return;
    // One transaction for the whole sheet: if the third part fails, the first two are taken back.
    // Otherwise their copies would count as placed.
    this.#db.transaction(() => {
      for (const part of parts) {
        // A requested count of 0 or none is replaced by the placed count: 2 placed with 0
        // requested is stored as 2 of 2, so the part counts as complete.
        this.#statements.addPlacedPart.run({
          process_id: processId,
          sheet_number: sheetNumber,
          part_uuid: part.uuid,
          part_count: part.count,
          requested_count: part.requestedCount || part.count,
          original_name: part.originalName || '',
          enqueued_at: part.enqueuedAt || '',
        });
      }
    });
    // Reached only after the transaction has succeeded, since a failure leaves the method before.
    this.logger.info(
      `[DBService] 네스팅 기록 저장: process=${processId}, sheet=${sheetNumber}, ${parts.length}종 파트`,
    );
  }

  /** Both days included, newest first. */
  respondToGetNestingSheetInfoByDate(range: { startDate: string; endDate: string }): NestingSheetRow[] {
    // The same day twice covers it from 00:00:00 to 23:59:59; a start after the end gives an empty
    // list.
    return this.#statements.sheetsBetween.all(range.startDate, range.endDate);
  }

  // ---- Web orders -----------------------------------------------------------------------------

  addR2Download(download: NewDownload): { ok: true } {
    // Values of the download replace the defaults because they are spread last. A field that is
    // present but undefined would replace its default too, so callers leave it out or fill it.
    this.#statements.addDownload.run({ product_type: '', cut_type: '', sheet_cut_line: 0, nest_unit: '', ...download });
    return { ok: true };
  }

  respondToR2DownloadComplete(download: CompletedDownload): Outcome {
    const { qk_id, orderCode: order_code, file_name, file_path, product_type, cut_type, nest_unit } = download;
    // An empty text counts as missing. The download is then refused with a warning, not an
    // exception, and earlier records stay as they are.
    if (!qk_id || !order_code || !file_name || !file_path) {
      this.logger.warn('[DBService] R2 download record skipped: missing fields');
      return { ok: false };
    }
    // A cut line may arrive as text: "2" becomes 2, while "none" is no number and becomes 0.
    return this.addR2Download({
      qk_id,
      order_code,
      file_name,
      file_path,
      product_type: product_type || '',
      cut_type: cut_type || '',
      sheet_cut_line: Number(download.sheet_cut_line) || 0,
      nest_unit: nest_unit || '',
    });
  }

  /** The order behind a file; of several with that name, the newest. */
  respondToGetR2DownloadByFileName(question: { file_name?: string; fileName?: string }): OrderFacts | null {
    // Both spellings of the field are accepted; an empty file_name gives way to fileName.
    const name = question?.file_name || question?.fileName;
    // Without a name no query runs, and the answer is null as for an unknown file.
    return (name && this.#statements.newestDownload.get(name)) || null;
  }

  /**
   * Fetched at each use and not kept in a field, so no operation holds on to statements from
   * before a restart.
   */
  get #statements() {
    return this.#db.statements;
  }
}
