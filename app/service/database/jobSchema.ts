/*
 * Brings the job database to the shape that its statements expect, both in a new file and in one
 * from an earlier version. The tables and indexes are created where they are missing, and then
 * each table's later columns are compared with those present and added. It can run at each start,
 * since what is already there is left alone. An error in the first step reaches the caller,
 * whereas one in a table's later columns is only logged.
 */
import type { Database } from '../../node/Database.ts';
import { messageOf } from '../../shared/errors.ts';
import type { ServiceConsole } from '../base/Service.ts';

/** Times are local, as `YYYY-MM-DD HH:MM:SS`; flags are 0 or 1. */
const schema = `
  CREATE TABLE IF NOT EXISTS jobs (
    job_id TEXT PRIMARY KEY,
    tenant TEXT NOT NULL,
    state TEXT NOT NULL,
    file_name TEXT NOT NULL,
    file_type TEXT NOT NULL,
    is_rembg INTEGER NOT NULL,
    is_svg INTEGER NOT NULL,
    is_png INTEGER NOT NULL,
    is_flatten INTEGER NOT NULL,
    priority INTEGER NOT NULL DEFAULT 5,
    ticket_path TEXT NOT NULL,
    folder_path TEXT NOT NULL,
    verify_status TEXT,
    output_path TEXT,
    options_json TEXT,
    created_at TEXT NOT NULL DEFAULT (datetime('now','localtime')),
    updated_at TEXT NOT NULL DEFAULT (datetime('now','localtime'))
  );
  CREATE INDEX IF NOT EXISTS idx_jobs_state ON jobs (state, is_flatten, is_svg, is_png);
  CREATE INDEX IF NOT EXISTS idx_jobs_state_priority ON jobs (state, priority, created_at);
  CREATE INDEX IF NOT EXISTS idx_jobs_state_filetype ON jobs (state, file_type, is_rembg);

  CREATE TABLE IF NOT EXISTS r2_downloads (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    qk_id TEXT NOT NULL,
    order_code TEXT NOT NULL,
    file_name TEXT NOT NULL,
    file_path TEXT NOT NULL,
    downloaded_at TEXT NOT NULL DEFAULT (datetime('now','localtime'))
  );
  CREATE INDEX IF NOT EXISTS idx_r2_downloads_qk ON r2_downloads (qk_id, downloaded_at);
  CREATE INDEX IF NOT EXISTS idx_r2_downloads_order ON r2_downloads (order_code, downloaded_at);

  CREATE TABLE IF NOT EXISTS nesting_records (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    process_id TEXT NOT NULL,
    sheet_number TEXT NOT NULL,
    part_uuid TEXT NOT NULL,
    part_count INTEGER NOT NULL,
    requested_count INTEGER NOT NULL DEFAULT 0,
    original_name TEXT NOT NULL DEFAULT '',
    enqueued_at TEXT NOT NULL DEFAULT '',
    created_at TEXT NOT NULL DEFAULT (datetime('now','localtime'))
  );
  CREATE INDEX IF NOT EXISTS idx_nesting_records_date ON nesting_records (created_at);
  CREATE INDEX IF NOT EXISTS idx_nesting_records_uuid ON nesting_records (part_uuid);

  CREATE TABLE IF NOT EXISTS nesting_sheet_info (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    process_id TEXT NOT NULL,
    sheet_number TEXT NOT NULL,
    total_parts INTEGER NOT NULL DEFAULT 0,
    total_groups INTEGER NOT NULL DEFAULT 0,
    duration_ms INTEGER NOT NULL DEFAULT 0,
    output_path TEXT NOT NULL DEFAULT '',
    bin_width REAL NOT NULL DEFAULT 0,
    bin_height REAL NOT NULL DEFAULT 0,
    product_type TEXT NOT NULL DEFAULT '',
    created_at TEXT NOT NULL DEFAULT (datetime('now','localtime'))
  );
  CREATE INDEX IF NOT EXISTS idx_nesting_sheet_info_process ON nesting_sheet_info (process_id);
  CREATE INDEX IF NOT EXISTS idx_nesting_sheet_info_date ON nesting_sheet_info (created_at);
`;

/** Columns that later versions added, by table and in this order. New files get those of `r2_downloads` here too. */
const laterColumns = {
  nesting_records: { requested_count: 'INTEGER NOT NULL DEFAULT 0' },
  r2_downloads: {
    product_type: "TEXT NOT NULL DEFAULT ''",
    cut_type: "TEXT NOT NULL DEFAULT ''",
    sheet_cut_line: 'INTEGER NOT NULL DEFAULT 0',
    nest_unit: "TEXT NOT NULL DEFAULT ''",
  },
  jobs: { output_path: 'TEXT' },
};

export function createJobSchema(db: Database, logger: ServiceConsole): void {
  // Comes first, because the columns below can only be added to tables that exist.
  db.exec(schema);
  for (const [table, columns] of Object.entries(laterColumns)) {
    try {
      // An error skips the remaining columns of this table only, and the loop goes on with the
      // next one.
      addMissingColumns(db, table, columns, logger);
    } catch (error) {
      // The other tables still work, and the next start tries again.
      const step = table === 'r2_downloads' ? '(r2_downloads)' : '';
      logger.error(`[DBService] 마이그레이션 오류${step}:`, messageOf(error));
    }
  }
}

/**
 * Table, column and definition become part of the SQL text, since SQLite can't bind them as
 * parameters; they come from the constant above. A `NOT NULL` column needs a default there, or
 * SQLite refuses to add it.
 */
function addMissingColumns(db: Database, table: string, columns: Record<string, string>, logger: ServiceConsole): void {
  const present = db.prepareColumn<[string], string>('SELECT name FROM pragma_table_info(?)').all(table);
  for (const [column, definition] of Object.entries(columns)) {
    // Adding a column twice is an error in SQLite. A file that has `product_type` and `cut_type`
    // gets just `sheet_cut_line` and `nest_unit`.
    if (present.includes(column)) continue;
    // Rows that exist already take the default: older nesting records get a `requested_count` of
    // 0, and older jobs an `output_path` of NULL.
    db.exec(`ALTER TABLE ${table} ADD COLUMN ${column} ${definition}`);
    logger.info(`[DBService] 마이그레이션: ${table}.${column} 컬럼 추가 완료`);
  }
}
