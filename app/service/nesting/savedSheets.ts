import { openDatabase } from '../database/openDatabase.ts';

export interface SavedRows {
  sheet: boolean;
  parts: boolean;
}

/** Which rows of a sheet the job database took before the application was ended. `since` is an ISO time. */
export function savedRows(processId: string, sheetNumber: string, since: string): SavedRows {
  const database = openDatabase('moxtrel_qk.db');
  try {
    const has = (table: string) =>
      database
        .prepare(
          `SELECT 1 FROM ${table} WHERE process_id = ? AND sheet_number = ? AND created_at >= datetime(?, 'localtime')`,
        )
        .get(processId, sheetNumber, since) !== undefined;
    return { sheet: has('nesting_sheet_info'), parts: has('nesting_records') };
  } finally {
    database.close();
  }
}
