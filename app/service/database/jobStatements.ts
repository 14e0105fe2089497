/*
 * Holds the SQL of the job database in one place and gives it out as prepared statements with
 * typed parameters and rows. Jobs go from being reported through picking to the marks of their
 * finished steps. Downloads are kept so that an order's facts can be found by file name, and
 * nesting records are added up by part to tell which parts are complete and how many copies are
 * missing. The tables and their later columns have to exist before the statements are prepared, or
 * SQLite refuses them.
 */
import type { Database } from '../../node/Database.ts';
import type { NestingSheetRow } from '../../shared/channels/index.ts';
import type { JobRow } from '../../shared/jobs.ts';
import type { OrderFacts, SheetRowsQuestion } from '../../shared/mediator/events.ts';

/** What registering a job needs; its mark and times are the database's own. */
export type NewJob = Omit<JobRow, 'verify_status' | 'options_json' | 'output_path' | 'created_at' | 'updated_at'>;

/**
 * The order's facts may be missing here, but `addDownload` takes the `Required` form, so the
 * caller has to fill in each of them first.
 */
export interface NewDownload extends Partial<Omit<OrderFacts, 'downloaded_at' | 'order_code'>> {
  qk_id: string;
  order_code: string;
  /**
   * `newestDownload` searches by this name. When several downloads share it, the one with the
   * highest id counts.
   */
  file_name: string;
  file_path: string;
}

/**
 * Enough to find a job's files without reading its whole row.
 */
type JobFolder = Pick<JobRow, 'job_id' | 'folder_path' | 'file_name'>;

/**
 * SQL text and not a value: the time is taken whenever a statement runs, not when it is prepared.
 * It has the same form as the column defaults, so the two compare correctly as text.
 */
const now = "datetime('now','localtime')";

/** Rows without a requested count are older than that column and count as complete. */
const fullyNested = (condition: string) => `
  SELECT part_uuid FROM nesting_records ${condition} GROUP BY part_uuid
  HAVING max(requested_count) = 0 OR sum(part_count) >= max(requested_count)`;

const ofSheet = `
  WHERE process_id = @processId AND sheet_number = @sheetNumber AND created_at >= datetime(@since, 'localtime')`;

/** Every statement of the job database, prepared once. */
export function prepareJobStatements(db: Database) {
  // `pickQueued` finds and marks a job in one statement, so two calls can't get the same waiting
  // job. The lowest priority number goes first, then the oldest job, then the lowest rowid; an
  // empty queue gives no row. In `addJob`, `max` keeps finished steps: a stored `is_svg` of 1 and
  // a reported 0 stay 1. `created_at` is left alone there, so the job keeps its age in the queue.
  // `sheetsBetween` includes the whole second day, because its upper bound is the day after.
  return {
    /** A job that is reported again waits anew without its mark, and keeps every step that was finished. */
    addJob: db.prepare<[NewJob]>(`
      INSERT INTO jobs (job_id, tenant, state, file_name, file_type, is_rembg, is_svg, is_png, is_flatten, priority,
                        ticket_path, folder_path, verify_status, options_json)
      VALUES (@job_id, @tenant, @state, @file_name, @file_type, @is_rembg, @is_svg, @is_png, @is_flatten, @priority,
              @ticket_path, @folder_path, '', '')
      ON CONFLICT (job_id) DO UPDATE SET
        tenant = excluded.tenant,
        state = excluded.state,
        file_name = excluded.file_name,
        file_type = excluded.file_type,
        is_rembg = max(is_rembg, excluded.is_rembg),
        is_svg = max(is_svg, excluded.is_svg),
        is_png = max(is_png, excluded.is_png),
        is_flatten = max(is_flatten, excluded.is_flatten),
        priority = excluded.priority,
        ticket_path = excluded.ticket_path,
        folder_path = excluded.folder_path,
        verify_status = excluded.verify_status,
        options_json = excluded.options_json,
        updated_at = ${now}`),

    pickQueued: db.prepare<[], Pick<JobRow, 'job_id' | 'folder_path'>>(`
      UPDATE jobs SET state = 'processing', updated_at = ${now}
      WHERE job_id = (SELECT job_id FROM jobs WHERE state = 'queued' ORDER BY priority, created_at, rowid LIMIT 1)
      RETURNING job_id, folder_path`),

    markPng: db.prepare<[string]>('UPDATE jobs SET is_png = 1 WHERE job_id = ?'),
    markSvg: db.prepare<[string]>('UPDATE jobs SET is_svg = 1 WHERE job_id = ?'),
    markFlatten: db.prepare<[string]>('UPDATE jobs SET is_flatten = 1 WHERE job_id = ?'),
    markRembg: db.prepare<[string]>(`UPDATE jobs SET is_rembg = 1, updated_at = ${now} WHERE job_id = ?`),
    setOutputPath: db.prepare<[{ job_id: string; output_path: string }]>(
      `UPDATE jobs SET output_path = @output_path, updated_at = ${now} WHERE job_id = @job_id`,
    ),
    setVerifyStatus: db.prepare<[{ job_id: string; status: string; text: string }]>(
      `UPDATE jobs SET verify_status = @status, options_json = @text, updated_at = ${now} WHERE job_id = @job_id`,
    ),

    job: db.prepare<[string], JobRow>('SELECT * FROM jobs WHERE job_id = ?'),
    rembgDoneIds: db.prepareColumn<[], string>('SELECT job_id FROM jobs WHERE is_rembg = 1'),
    preparedJobs: db.prepare<[], JobFolder>(`
      SELECT job_id, folder_path, file_name FROM jobs
      WHERE state = 'queued' AND is_flatten = 1 AND is_svg = 1 AND is_png = 1`),
    imagesToCutOut: db.prepare<[], JobFolder>(
      "SELECT job_id, folder_path, file_name FROM jobs WHERE file_type = 'image' AND is_rembg = 0",
    ),

    addDownload: db.prepare<[Required<NewDownload>]>(`
      INSERT INTO r2_downloads (qk_id, order_code, file_name, file_path, product_type, cut_type, sheet_cut_line, nest_unit)
      VALUES (@qk_id, @order_code, @file_name, @file_path, @product_type, @cut_type, @sheet_cut_line, @nest_unit)`),
    newestDownload: db.prepare<[string], OrderFacts>(`
      SELECT order_code, product_type, cut_type, sheet_cut_line, nest_unit, downloaded_at FROM r2_downloads
      WHERE file_name = ? ORDER BY id DESC LIMIT 1`),

    addPlacedPart: db.prepare<[PlacedPart]>(`
      INSERT INTO nesting_records (process_id, sheet_number, part_uuid, part_count, requested_count, original_name, enqueued_at)
      VALUES (@process_id, @sheet_number, @part_uuid, @part_count, @requested_count, @original_name, @enqueued_at)`),
    fullyNestedParts: db.prepareColumn<[], string>(fullyNested('')),
    /** Takes the ids as a JSON list. */
    fullyNestedAmong: db.prepareColumn<[string], string>(
      fullyNested('WHERE part_uuid IN (SELECT value FROM json_each(?))'),
    ),

    /** Takes the ids as a JSON list. A part that comes back for its last copies asks for no more than those. */
    remainingCopies: db.prepare<[string], { uuid: string; remaining: number }>(`
      SELECT part_uuid AS uuid, max(requested_count) - sum(part_count) AS remaining FROM nesting_records
      WHERE part_uuid IN (SELECT value FROM json_each(?)) GROUP BY part_uuid HAVING remaining > 0`),
    savedSheetRows: db.prepare<[SheetRowsQuestion], { sheet: 0 | 1; parts: 0 | 1 }>(`
      SELECT EXISTS (SELECT 1 FROM nesting_sheet_info ${ofSheet}) AS sheet,
             EXISTS (SELECT 1 FROM nesting_records ${ofSheet}) AS parts`),

    addSheet: db.prepare<[Omit<NestingSheetRow, 'id' | 'created_at'>]>(`
      INSERT INTO nesting_sheet_info (process_id, sheet_number, total_parts, total_groups, duration_ms, output_path,
                                      bin_width, bin_height, product_type)
      VALUES (@process_id, @sheet_number, @total_parts, @total_groups, @duration_ms, @output_path,
              @bin_width, @bin_height, @product_type)`),
    sheetsBetween: db.prepare<[string, string], NestingSheetRow>(`
      SELECT id, process_id, sheet_number, total_parts, total_groups, duration_ms, output_path,
             bin_width, bin_height, product_type, created_at
      FROM nesting_sheet_info
      WHERE created_at >= ? AND created_at < date(?, '+1 day')
      ORDER BY created_at DESC, id DESC`),
  };
}

/** The copies of one part on one confirmed sheet. */
interface PlacedPart {
  process_id: string;
  sheet_number: string;
  /**
   * Rows are grouped by this id across processes and sheets, so a part's copies may be spread over
   * several of them.
   */
  part_uuid: string;
  /**
   * Added up over the part's rows: with 5 copies requested, rows of 3 and 1 leave 1 remaining, and
   * a further row of 1 makes the part fully nested.
   */
  part_count: number;
  /**
   * The largest value among the part's rows counts, so a later row that asks for the last copy
   * alone doesn't lower the 5 requested at first. If it is 0 in all of them, the part counts as
   * complete and has no remaining copies.
   */
  requested_count: number;
  original_name: string;
  enqueued_at: string;
}
