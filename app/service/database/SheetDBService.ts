/*
 * Keeps the PDFs that wait for sheet nesting in an SQLite file and moves their copies between the
 * list and the sheets made of them. A reported job becomes a row; accepting a sheet takes its
 * copies off that row and stores the sheet; finishing the sheet completes jobs with no copies
 * left, while giving it up puts the copies back. The database has to be open before the list is
 * used. Job folders are removed in the background, and those that an accepted sheet still needs
 * are kept.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { Database } from '../../node/Database.ts';
import { readTextNow } from '../../node/filesNow.ts';
import { messageOf } from '../../shared/errors.ts';
import type { SheetJobRow } from '../../shared/jobs.ts';
import type { Payload, Responds } from '../../shared/mediator/events.ts';
import { MOST_COPIES } from '../../shared/nest/mostCopies.ts';
import { copiesByJob, type PackedSheet, SHEET_OUTDATED } from '../../shared/nest/sheetNesting.ts';
import { SerialQueue } from '../../shared/serial.ts';
import { Service } from '../base/Service.ts';
import { removeEndedJobs } from '../hotfolder/endedJobs.ts';
import { noteEnd, readTicket } from '../hotfolder/jobFolders.ts';
import { workFolderPath } from '../settings/workFolders.ts';
import { noteEarlierDeletions } from './earlierDeletions.ts';
import { ServiceDatabase } from './ServiceDatabase.ts';

/**
 * Both times are left to the database, which sets them by its defaults and when a row is changed.
 */
export type NewSheetJob = Omit<SheetJobRow, 'created_at' | 'updated_at'>;

/** A packed sheet on its way into the output folder, with the copies that it took off the list, by their jobs. */
export interface AcceptedSheet {
  /**
   * Key of the stored sheet: accepting a second one under the same id fails, and no copies are
   * taken for it.
   */
  processId: string;
  sheet: PackedSheet;
  /**
   * Stored with the sheet, so that giving it up returns exactly these numbers, even after a
   * restart.
   */
  taken: [jobId: string, copies: number][];
}

/** The waiting list of sheet nesting: one row for each PDF, its page's size and the copies wanted. */
export class SheetDBService extends Service implements Responds<'InsertSheetJob' | 'UpdateSheetJobDims'> {
  /**
   * Nothing is opened here. The schema is created and the statements are prepared when the file is
   * opened, and again after each reopening.
   */
  readonly #db = new ServiceDatabase(this, 'sheets', {
    fileName: 'moxtrel_sheets.db',
    createSchema,
    prepare: prepareSheetStatements,
  });

  readonly #removals = new SerialQueue();

  /**
   * Opening comes first, since the removal asks the database which jobs are still on accepted
   * sheets. When opening fails, the error ends the start here, and the file is tried again later.
   */
  override async start(): Promise<void> {
    this.initDb();
    this.#removeEndedJobs();
  }

  override async stop(): Promise<void> {
    // Also stops the retries when the file could not be opened so far.
    this.#db.close();
  }

  initDb(): void {
    this.#db.open();
  }

  /** A job that is reported again waits anew, with the sizes and copies of the new report. */
  addJob(job: NewSheetJob): { ok: true } {
    this.#statements.addJob.run({ ...job, quantity: Math.min(job.quantity, MOST_COPIES) });
    return { ok: true };
  }

  updateDims(jobId: string, widthMm: number, heightMm: number, pageCount = 1): { ok: true } {
    // An unknown id changes no row and is answered with `ok` all the same.
    this.#statements.setDims.run(widthMm, heightMm, pageCount, jobId);
    return { ok: true };
  }

  /** Whether it waits or is on a finished sheet. */
  knows(jobId: string): boolean {
    return this.#statements.job.get(jobId) !== undefined;
  }

  /** Oldest first. */
  getQueuedJobs(): SheetJobRow[] {
    return this.#statements.queuedJobs.all().map((job) => {
      // The name of this file tells that the job failed, and its text tells why. A marker without
      // text still gives a `fail_reason`, an empty one, so test for the field and not for its
      // content.
      const marker = join(job.folder_path, 'derived', 'thumbs', `${job.job_id}.failed`);
      // Read from disk at each call and not kept in the row. The field is left out both without a
      // ticket and with an empty list.
      const { fonts_missing } = readTicket(join(job.folder_path, 'ticket.json')) ?? {};
      return {
        ...job,
        ...(fonts_missing?.length && { fonts_missing }),
        ...(existsSync(marker) && { fail_reason: readTextNow(marker) ?? '' }),
      };
    });
  }

  updateQuantity(jobId: string, quantity: number): { ok: true } {
    this.#statements.setQuantity.run(Math.min(quantity, MOST_COPIES), jobId);
    return { ok: true };
  }

  updateJobState(jobId: string, state: string): { ok: true } {
    // Only `queued` jobs are listed and can go on a sheet, so another state takes the job off the
    // list and keeps its row.
    this.#statements.setState.run(state, jobId);
    return { ok: true };
  }

  deleteJob(jobId: string): { ok: true } {
    this.deleteJobs([jobId]);
    return { ok: true };
  }

  deleteJobs(jobIds: string[]): { ok: true; deleted: number } {
    // Has to come before the rows are deleted, because the folder's path is read from the row. An
    // error here leaves all rows in place.
    for (const jobId of jobIds) this.#noteEnd(jobId);
    this.#forEach(jobIds, (jobId) => this.#statements.deleteJob.run(jobId));
    this.#removeEndedJobs();
    // Counts the ids passed, whether or not they had a row.
    return { ok: true, deleted: jobIds.length };
  }

  /** The jobs are on a finished sheet. */
  completeJobs(jobIds: string[]): { ok: true; completed: number } {
    // The rows come first, unlike in `deleteJobs`: they stay, so the folder's path can still be
    // read afterwards, and a note that fails costs only a warning.
    this.#forEach(jobIds, (jobId) => this.#statements.completeJob.run(jobId));
    try {
      for (const jobId of jobIds) this.#noteEnd(jobId);
    } catch (error) {
      this.logger.warn(`[SheetDBService] Completed sheets are noted in the database only: ${messageOf(error)}`);
    }
    return { ok: true, completed: jobIds.length };
  }

  /**
   * Its copies wait no longer: they belong to the sheet until it is finished or given up. The sheet is refused when not
   * all of them waited.
   */
  acceptSheet(processId: string, sheet: PackedSheet): AcceptedSheet {
    // Checking, taking and storing are one transaction, so an error at a later step gives back the
    // copies taken before it.
    return this.#db.transaction(() => {
      const taken = [...copiesByJob(sheet.items)];
      // A job that is unknown or not `queued` counts as 0 waiting copies, which refuses the sheet.
      // With 4 waiting, a sheet with 3 is accepted and leaves 1; another one with 2 is then
      // refused.
      const isWaiting = ([jobId, copies]: [string, number]) => copies <= (this.#statements.waiting.get(jobId) ?? 0);
      if (!taken.every(isWaiting)) throw new Error(SHEET_OUTDATED);
      // The row stays even at 0 copies, since they may come back. The list leaves it out by its
      // quantity.
      for (const [jobId, copies] of taken) this.#statements.addCopies.run(-copies, jobId);
      this.#statements.addSheet.run(processId, JSON.stringify({ sheet, taken }));
      return { processId, sheet, taken };
    });
  }

  /** The sheets that are neither finished nor given up. */
  acceptedSheets(): AcceptedSheet[] {
    return this.#statements.sheets.all().map(({ process_id, content }) => {
      return { processId: process_id, ...JSON.parse(content) };
    });
  }

  /** A job goes with its last copy. Copies on another sheet may still come back. */
  finishSheet({ processId, taken }: AcceptedSheet): void {
    // This sheet's own row still exists here, so it has to be left out, or none of its jobs could
    // be completed.
    const isOnItsWay = this.#jobsOnTheirWay(processId);
    const jobIds = taken.map(([jobId]) => jobId).filter((jobId) => !isOnItsWay.has(jobId));
    // Suppose 3 of a job's 4 copies are on this sheet and 1 is on another. The quantity is 0, yet
    // the job isn't completed before the other sheet is finished too. A job deleted meanwhile has
    // no quantity and is passed over.
    this.completeJobs(jobIds.filter((jobId) => this.#statements.quantity.get(jobId) === 0));
    // Comes after the completion, so that a stop in between leaves the sheet among the accepted
    // ones, and before the removal, which would otherwise keep the folders for it.
    this.#statements.removeSheet.run(processId);
    this.#removeEndedJobs();
  }

  giveUpSheet({ processId, taken }: AcceptedSheet): void {
    this.#db.transaction(() => {
      // A job that was deleted meanwhile has no row, so its copies are dropped without an error.
      for (const [jobId, copies] of taken) this.#statements.addCopies.run(copies, jobId);
      this.#statements.removeSheet.run(processId);
    });
    this.#removeEndedJobs();
  }

  /** The jobs whose copies are on accepted sheets, which are made of their files; one of the sheets may not count. */
  #jobsOnTheirWay(except?: string): Set<string> {
    const others = this.acceptedSheets().filter(({ processId }) => processId !== except);
    return new Set(others.flatMap(({ taken }) => taken.map(([jobId]) => jobId)));
  }

  #removeEndedJobs(): void {
    const remove = () => {
      // The accepted sheets are read anew at each question, so one that is accepted while the
      // removal runs still keeps its files.
      return removeEndedJobs(workFolderPath('hotfolderSheet'), (jobId) => this.#jobsOnTheirWay().has(jobId));
    };
    // The callers don't wait for this and don't hear of an error, as the folders can also be
    // removed next time.
    this.#removals.run(remove).catch((error) => {
      this.logger.warn(`[SheetDBService] Folders of earlier jobs stay for now: ${messageOf(error)}`);
    });
  }

  respondToInsertSheetJob({ payload: job }: Payload<'InsertSheetJob'>): void {
    // `||` also replaces 0 and empty text, not just missing values: a quantity of 0 becomes 1, and
    // an empty original name gives way to `file_name`.
    this.addJob({
      job_id: job.job_id,
      state: 'queued',
      file_name: job.original_name || job.file_name || '',
      folder_path: job.queued_dir || job.folder_path || '',
      width_mm: job.width_mm || 0,
      height_mm: job.height_mm || 0,
      page_count: job.page_count || 1,
      quantity: job.quantity || 1,
      ticket_path: job.ticket || '',
    });
  }

  respondToUpdateSheetJobDims(dims: Payload<'UpdateSheetJobDims'>): void {
    this.updateDims(dims.job_id, dims.width_mm, dims.height_mm, dims.page_count || 1);
  }

  /** As long as the job's folder is there, it would be taken for a new job without this note, once its row is gone. */
  #noteEnd(jobId: string): void {
    // Without a row or a folder path there is nowhere to leave a note, and the job is passed over.
    const folder = this.#statements.job.get(jobId)?.folder_path;
    if (folder) noteEnd(folder);
  }

  /** All jobs or, when one fails, none. */
  #forEach(jobIds: string[], change: (jobId: string) => void): void {
    this.#db.transaction(() => jobIds.forEach(change));
  }

  /**
   * Throws while the database is closed. Don't keep the result, since each opening prepares new
   * statements.
   */
  get #statements() {
    return this.#db.statements;
  }
}

/**
 * Run at each opening, hence `IF NOT EXISTS`. `quantity` holds the copies that still wait, without
 * those on accepted sheets.
 */
const schema = `
  CREATE TABLE IF NOT EXISTS sheet_jobs (
    job_id TEXT PRIMARY KEY,
    state TEXT NOT NULL DEFAULT 'queued',
    file_name TEXT NOT NULL,
    folder_path TEXT NOT NULL,
    width_mm REAL NOT NULL DEFAULT 0,
    height_mm REAL NOT NULL DEFAULT 0,
    page_count INTEGER NOT NULL DEFAULT 1,
    quantity INTEGER NOT NULL DEFAULT 1,
    ticket_path TEXT,
    created_at TEXT NOT NULL DEFAULT (datetime('now','localtime')),
    updated_at TEXT NOT NULL DEFAULT (datetime('now','localtime'))
  );
  CREATE INDEX IF NOT EXISTS idx_sheet_jobs_state ON sheet_jobs (state);
  CREATE INDEX IF NOT EXISTS idx_sheet_jobs_date ON sheet_jobs (created_at);

  CREATE TABLE IF NOT EXISTS accepted_sheets (
    process_id TEXT PRIMARY KEY,
    content TEXT NOT NULL
  );
`;

/** Since version 1 a deletion leaves a note in the job's folder. */
const VERSION = 1;

function createSchema(db: Database): void {
  // Has to be asked before the schema runs, after which the table exists in new files too.
  const isNew = !db.prepare("SELECT 1 FROM sqlite_master WHERE name = 'sheet_jobs'").get();
  db.exec(schema);
  db.exec(`UPDATE sheet_jobs SET quantity = ${MOST_COPIES} WHERE quantity > ${MOST_COPIES}`); // Earlier versions took any number.
  if (db.prepareColumn('PRAGMA user_version').get() === VERSION) return;
  if (!isNew) noteEarlierDeletions(db);
  // Set last: when the notes fail, the old version stays and the next opening makes them again. A
  // file that never had a version reads as 0.
  db.exec(`PRAGMA user_version = ${VERSION}`);
}

/**
 * A job reported again keeps its `created_at` and its rowid, since the conflict clause changes
 * neither. It therefore returns to its old place in the list, ahead of jobs that came after its
 * first report.
 */
function prepareSheetStatements(db: Database) {
  const now = "datetime('now','localtime')";
  return {
    addJob: db.prepare<[NewSheetJob]>(`
      INSERT INTO sheet_jobs (job_id, state, file_name, folder_path, width_mm, height_mm, page_count, quantity, ticket_path)
      VALUES (@job_id, @state, @file_name, @folder_path, @width_mm, @height_mm, @page_count, @quantity, @ticket_path)
      ON CONFLICT (job_id) DO UPDATE SET
        state = excluded.state,
        file_name = excluded.file_name,
        folder_path = excluded.folder_path,
        width_mm = excluded.width_mm,
        height_mm = excluded.height_mm,
        page_count = excluded.page_count,
        quantity = excluded.quantity,
        ticket_path = excluded.ticket_path,
        updated_at = ${now}`),
    setDims: db.prepare<[number, number, number, string]>(
      `UPDATE sheet_jobs SET width_mm = ?, height_mm = ?, page_count = ?, updated_at = ${now} WHERE job_id = ?`,
    ),
    setQuantity: db.prepare<[number, string]>(
      `UPDATE sheet_jobs SET quantity = ?, updated_at = ${now} WHERE job_id = ?`,
    ),
    setState: db.prepare<[string, string]>(`UPDATE sheet_jobs SET state = ?, updated_at = ${now} WHERE job_id = ?`),
    completeJob: db.prepare<[string]>("UPDATE sheet_jobs SET state = 'completed' WHERE job_id = ?"),
    job: db.prepare<[string], SheetJobRow>('SELECT * FROM sheet_jobs WHERE job_id = ?'),
    deleteJob: db.prepare<[string]>('DELETE FROM sheet_jobs WHERE job_id = ?'),
    queuedJobs: db.prepare<[], SheetJobRow>(
      "SELECT * FROM sheet_jobs WHERE state = 'queued' AND quantity > 0 ORDER BY created_at, rowid",
    ),

    quantity: db.prepareColumn<[string], number>('SELECT quantity FROM sheet_jobs WHERE job_id = ?'),
    waiting: db.prepareColumn<[string], number>(
      "SELECT quantity FROM sheet_jobs WHERE job_id = ? AND state = 'queued'",
    ),
    addCopies: db.prepare<[number, string]>('UPDATE sheet_jobs SET quantity = quantity + ? WHERE job_id = ?'),
    addSheet: db.prepare<[string, string]>('INSERT INTO accepted_sheets (process_id, content) VALUES (?, ?)'),
    removeSheet: db.prepare<[string]>('DELETE FROM accepted_sheets WHERE process_id = ?'),
    sheets: db.prepare<[], { process_id: string; content: string }>('SELECT * FROM accepted_sheets ORDER BY rowid'),
  };
}
