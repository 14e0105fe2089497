import { Database } from '../base/Database.ts';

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
  let count = 0;
  try {
    const known = to.prepareColumn<[string], string>('SELECT name FROM pragma_table_info(?)').all(table);
    const select = from.prepare<[]>(`SELECT * FROM ${rows}`);
    const columns = select
      .columns()
      .map(({ name }) => name)
      .filter((name) => known.includes(name));
    const values = columns.map((name) => `@${name}`);
    const insert = to.prepare(`INSERT OR IGNORE INTO ${table} (${columns}) VALUES (${values})`);
    for (const row of select.iterate()) count += insert.run(row).changes;
  } catch {
    // The rows so far are all that can be read from this end.
  }
  return count;
}
