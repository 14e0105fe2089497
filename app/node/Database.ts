import { DatabaseSync, type DatabaseSyncOptions, type StatementSync } from 'node:sqlite';

/** The SQLite of Node.js, with statements that know which values they take and what they give. */
export class Database {
  readonly #db: DatabaseSync;

  constructor(path: string, options: DatabaseSyncOptions = {}) {
    // Another process that writes at this moment is waited for.
    this.#db = new DatabaseSync(path, { timeout: 5000, allowUnknownNamedParameters: true, ...options });
  }

  exec(sql: string): void {
    this.#db.exec(sql);
  }

  close(): void {
    this.#db.close();
  }

  prepare<Values extends unknown[] = unknown[], Row = Record<string, unknown>>(sql: string): Statement<Values, Row> {
    return this.#db.prepare(sql) as unknown as Statement<Values, Row>;
  }

  /** A query of one column, which gives its values in place of rows. */
  prepareColumn<Values extends unknown[], Value>(sql: string): Column<Values, Value> {
    const statement = this.#db.prepare(sql);
    statement.setReturnArrays(true);
    const rows = statement as unknown as Statement<Values, [Value]>;
    return {
      get: (...values) => rows.get(...values)?.[0],
      all: (...values) => rows.all(...values).map(([value]) => value),
    };
  }

  /** Makes all changes or, when one fails, none. */
  transaction<T>(change: () => T): T {
    this.#db.exec('BEGIN');
    try {
      const result = change();
      this.#db.exec('COMMIT');
      return result;
    } catch (error) {
      // Some failures, such as a full disk, have already ended it.
      if (this.#db.isTransaction) this.#db.exec('ROLLBACK');
      throw error;
    }
  }
}

export interface Statement<Values extends unknown[], Row> extends Pick<StatementSync, 'columns'> {
  run(...values: Values): { changes: number };
  get(...values: Values): Row | undefined;
  all(...values: Values): Row[];
  iterate(...values: Values): Iterable<Row>;
}

type Column<Values extends unknown[], Value> = Pick<Statement<Values, Value>, 'get' | 'all'>;

const [BUSY, CORRUPT, FULL, NOT_A_DATABASE] = [5, 11, 13, 26];
/** A file in which processes share what they know of the log could not grow. */
const SHARED_FILE_FULL = 4874;

/** Another process holds the database. */
export const isBusy = (error: unknown): boolean => resultOf(error) === BUSY;

/** There is no room on the disk, which reading needs too. */
export const isFull = (error: unknown): boolean => resultOf(error) === FULL || codeOf(error) === SHARED_FILE_FULL;

/** What the file holds can't be read; other failures say nothing about that. */
export const isDamage = (error: unknown): boolean => [CORRUPT, NOT_A_DATABASE].includes(resultOf(error));

/** The code of SQLite without its higher bits, which tell more about the same. */
function resultOf(error: unknown): number {
  return codeOf(error) & 0xff;
}

const codeOf = (error: unknown): number => (error as { errcode?: number }).errcode ?? 0;
