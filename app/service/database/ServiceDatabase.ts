import type { Database } from '../../node/Database.ts';
import { messageOf } from '../../shared/errors.ts';
import type { DatabaseSpot, Trouble } from '../../shared/troubles.ts';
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
    private readonly spot: DatabaseSpot,
    private readonly file: DatabaseFile<Statements>,
  ) {}

  open(): void {
    if (this.#open) return;
    try {
      this.#openFile();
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

  #openFile(patience?: { patienceMs: number }): void {
    const { rescued, ...open } = openDatabase(this.file, patience);
    this.#open = open;
    if (rescued === null) return;
    const { fileName } = this.file;
    const what = `was damaged and is set aside; ${rescued} of its rows are in the new one`;
    this.service.logger.error(`[Database] ${fileName} ${what}`);
    const found = { spot: `${this.spot}-replaced`, trouble: { kind: 'databaseReplaced' } } as const;
    void this.service.mediator.request('KeepUntilRead', found);
  }

  #tryLater(): void {
    this.#retry = setTimeout(() => {
      try {
        this.#openFile({ patienceMs: 0 }); // The application is at work: nothing may hold it up.
      } catch {
        return this.#tryLater();
      }
      this.#tell(null);
      this.service.mediator.notification('DatabaseOpened', { spot: this.spot });
    }, RETRY_MS).unref();
  }

  #tell(trouble: Trouble | null): void {
    this.service.mediator.notification('TroubleChanged', { spot: this.spot, trouble });
  }
}
