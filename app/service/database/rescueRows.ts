import { Database, isFull, type Statement } from '../../node/Database.ts';

/** Copies what can still be read of a damaged database into a new one with the same tables; answers how many rows. */
export function rescueRows(damagedFile: string, db: Database): number {
  const damaged = new Database(damagedFile, { readOnly: true });
  const tables = db.prepareColumn<[], string>(
    "SELECT name FROM sqlite_schema WHERE type = 'table' AND name NOT GLOB 'sqlite_*'",
  );
  let count = 0;
  try {
    db.transaction(() => {
      for (const table of tables.all()) {
        // Reading ends at a damaged page, so each table is read from both ends.
        for (const order of ['ASC', 'DESC']) count += copyRows(`${table} ORDER BY rowid ${order}`, damaged, table, db);
      }
    });
  } finally {
    damaged.close();
  }
  return count;
}

function copyRows(rows: string, from: Database, table: string, to: Database): number {
  const known = to.prepareColumn<[string], string>('SELECT name FROM pragma_table_info(?)').all(table);
  let insert: Statement<[object], unknown> | undefined;
  let count = 0;
  for (const row of readableRows(rows, from)) {
    const columns = Object.keys(row).filter((name) => known.includes(name));
    const values = columns.map((name) => `@${name}`);
    insert ??= to.prepare(`INSERT OR IGNORE INTO ${table} (${columns}) VALUES (${values})`);
    count += insertRow(insert, row);
  }
  return count;
}

function* readableRows(rows: string, from: Database): Generator<object> {
  try {
    yield* from.prepare<[], object>(`SELECT * FROM ${rows}`).iterate();
  } catch (error) {
    if (isFull(error)) throw error;
    // Else the rows so far are all that can be read from this end.
  }
}

function insertRow(insert: Statement<[object], unknown>, row: object): number {
  try {
    return insert.run(row).changes;
  } catch (error) {
    if (isFull(error)) throw error;
    return 0; // What stood on a damaged page may be no such row.
  }
}
