import { join } from 'node:path';
import { readRecord, writeRecord } from '../../node/recordFile.ts';
import { runtime } from '../../node/runtime.ts';
import { messageOf } from '../../shared/errors.ts';
import type { Payload, Requests, Responds } from '../../shared/mediator/events.ts';
import { SerialQueue } from '../../shared/serial.ts';
import { FOUND_ONCE, type Trouble, type TroubleSpot } from '../../shared/troubles.ts';
import { Service } from './Service.ts';

type Troubles = Partial<Record<TroubleSpot, Trouble>>;

/**
 * Remembers what is wrong at present, for pages that are loaded after it was told. What is found but once waits on disk for
 * a user who reads it.
 */
export class TroubleService
  extends Service
  implements Responds<'TroubleChanged' | 'KeepUntilRead' | 'TellTroublesAgain'>
{
  readonly #present = new Map<TroubleSpot, Trouble>();
  readonly #untold = new Set<TroubleSpot>();
  readonly #path = join(runtime().userDataDir, 'unread-troubles.json');
  readonly #writing = new SerialQueue();
  /** Thousands of files can be put aside at once: those that are found until it begins are all told and stored with it. */
  #nextWrite: Promise<void> | null = null;

  override async start(): Promise<void> {
    const unread = (await readRecord(this.#path, isTroubles)) ?? {};
    for (const [spot, trouble] of Object.entries(unread)) this.#present.set(spot as TroubleSpot, trouble);
    this.respondToTellTroublesAgain();
  }

  async respondToKeepUntilRead({ spot, trouble }: Parameters<Requests['KeepUntilRead']>[0]): Promise<void> {
    this.#present.set(spot, joined(this.#present.get(spot), trouble));
    this.#untold.add(spot);
    await this.#store();
  }

  async respondToTroubleChanged({ spot, trouble }: Payload<'TroubleChanged'>): Promise<void> {
    if (trouble) {
      if (!isKept(trouble)) this.#present.set(spot, trouble); // The others were told from here.
      return;
    }
    const ended = this.#present.get(spot);
    this.#present.delete(spot);
    if (ended && isKept(ended)) await this.#store();
  }

  respondToTellTroublesAgain(): void {
    for (const spot of this.#present.keys()) this.#tell(spot);
  }

  #tell(spot: TroubleSpot): void {
    this.mediator.notification('TroubleChanged', { spot, trouble: this.#present.get(spot) ?? null });
  }

  #store(): Promise<void> {
    this.#nextWrite ??= this.#writing.run(async () => {
      this.#nextWrite = null;
      for (const spot of this.#untold) this.#tell(spot);
      this.#untold.clear();
      const unread = [...this.#present].filter(([, trouble]) => isKept(trouble));
      await writeRecord(this.#path, Object.fromEntries(unread) satisfies Troubles).catch((error) => {
        this.logger.warn(`[Troubles] What nobody has read yet is not stored: ${messageOf(error)}`);
      });
    });
    return this.#nextWrite;
  }
}

const isKept = ({ kind }: Trouble) => FOUND_ONCE.includes(kind);

/** What the user has not read yet stays, with what has been found since. */
function joined(unread: Trouble | undefined, found: Trouble): Trouble {
  if (unread?.kind !== found.kind) return found;
  const { files = [], about = [] } = unread;
  if (found.about?.every((key) => about.includes(key))) return unread;
  return {
    ...found,
    ...(found.files && { files: [...files, ...found.files] }),
    ...(found.about && { about: [...about, ...found.about] }),
  };
}

function isTroubles(value: unknown): value is Troubles {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}
