import { join } from 'node:path';
import { readRecord, writeRecord } from '../../node/recordFile.ts';
import { runtime } from '../../node/runtime.ts';
import { messageOf } from '../../shared/errors.ts';
import type { Payload, Responds } from '../../shared/mediator/events.ts';
import { SerialQueue } from '../../shared/serial.ts';
import type { Trouble, TroubleKind, TroubleSpot } from '../../shared/troubles.ts';
import { Service } from './Service.ts';

/** What has happened, and is found by nobody again: it waits on disk for a user who reads it. */
const FOUND_ONCE: readonly TroubleKind[] = ['databaseReplaced', 'directInterrupted', 'filesAside'];

type Troubles = Partial<Record<TroubleSpot, Trouble>>;

/** Remembers what is wrong at present, for pages that are loaded after it was told. */
export class TroubleService extends Service implements Responds<'TroubleChanged' | 'TellTroublesAgain'> {
  readonly #present = new Map<TroubleSpot, Trouble>();
  readonly #path = join(runtime().userDataDir, 'unread-troubles.json');
  readonly #writing = new SerialQueue();
  /** Thousands of files can be put aside at once: those of which it will tell are all in one write. */
  #nextWrite: Promise<void> | null = null;

  override async start(): Promise<void> {
    for (const [spot, trouble] of Object.entries((await readRecord(this.#path, isTroubles)) ?? {}))
      this.mediator.notification('TroubleChanged', { spot: spot as TroubleSpot, trouble });
  }

  async respondToTroubleChanged({ spot, trouble }: Payload<'TroubleChanged'>): Promise<void> {
    const before = this.#present.get(spot);
    if (trouble) this.#present.set(spot, trouble);
    else this.#present.delete(spot);
    if (before === trouble) return; // Only told again.
    if ([before, trouble].some((each) => each && FOUND_ONCE.includes(each.kind))) await this.#store();
  }

  respondToTellTroublesAgain(): void {
    for (const [spot, trouble] of this.#present) this.mediator.notification('TroubleChanged', { spot, trouble });
  }

  #store(): Promise<void> {
    this.#nextWrite ??= this.#writing.run(async () => {
      this.#nextWrite = null;
      const unread = [...this.#present].filter(([, { kind }]) => FOUND_ONCE.includes(kind));
      await writeRecord(this.#path, Object.fromEntries(unread) satisfies Troubles).catch((error) => {
        this.logger.warn(`[Troubles] What nobody has read yet is not stored: ${messageOf(error)}`);
      });
    });
    return this.#nextWrite;
  }
}

function isTroubles(value: unknown): value is Troubles {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}
