import type { Database } from '../../node/Database.ts';
import { messageOf } from '../../shared/errors.ts';
import type { Trouble, TroubleSpot } from '../../shared/troubles.ts';
import type { Service } from '../base/Service.ts';
import { type DatabaseFile, openDatabase } from './openDatabase.ts';

const RETRY_MS = 30_000;

/**
 * The database that a service stands on. While it can't be opened, since the disk is full or another program holds it, the
 * window says so, and it is tried again.
 */
export class ServiceDatabase<Statements> {
  #open: { db: Database; statements: Statements } | null = null;
  #retry: NodeJS.Timeout | undefined;

  constructor(
    private readonly service: Service,
    /** Where the window tells that something is wrong with it. */
    private readonly spot: TroubleSpot,
    private readonly file: DatabaseFile<Statements>,
  ) {}

  open(): void {
    if (this.#open) return;
    try {
      const trouble = this.#openFile();
      if (trouble) this.#tell(trouble);
    } catch (error) {
      this.service.logger.error(`[Database] ${this.file.fileName} could not be opened: ${messageOf(error)}`);
      this.#tell({ kind: 'databaseClosed' });
      this.#tryLater();
      throw error;
    }
  }

  close(): void {
    clearTimeout(this.#retry);
    this.#open?.db.close();
    this.#open = null;
  }

  get statements(): Statements {
    return this.#opened.statements;
  }

  /** Makes all changes or, when one fails, none. */
  transaction<T>(change: () => T): T {
    return this.#opened.db.transaction(change);
  }

  get #opened() {
    if (!this.#open) throw new Error(`${this.file.fileName} is not open`);
    return this.#open;
  }

  /** Answers what the user has to know of it. */
  #openFile(patience?: { patienceMs: number }): Trouble | null {
    const { rescued, ...open } = openDatabase(this.file, patience);
    this.#open = open;
    if (rescued === null) return null;
    const { fileName } = this.file;
    const what = `was damaged and is set aside; ${rescued} of its rows are in the new one`;
    this.service.logger.error(`[Database] ${fileName} ${what}`);
    return { kind: 'databaseReplaced' };
  }

  #tryLater(): void {
    this.#retry = setTimeout(() => {
      try {
        this.#tell(this.#openFile({ patienceMs: 0 })); // The application is at work: nothing may hold it up.
      } catch {
        return this.#tryLater();
      }
      this.service.mediator.notification('DatabaseOpened', { spot: this.spot });
    }, RETRY_MS).unref();
  }

  #tell(trouble: Trouble | null): void {
    this.service.mediator.notification('TroubleChanged', { spot: this.spot, trouble });
  }
}
