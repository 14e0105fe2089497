import { isFolderWithinReach, whenWithinReach } from '../../node/askFolder.ts';
import type { OriginalsPolicy } from '../../shared/intake/receivedFile.ts';
import type { SerialQueue } from '../../shared/serial.ts';
import { tellWhenLate } from '../base/tellWhenLate.ts';
import type { IntakeCore } from './IntakeCore.ts';
import type { ReceivedFile } from './steps.ts';

const LOOK_EVERY_MS = 200;

/** How often each save folder was found out of reach. Of all who ask one that hangs, only the first hears that it did. */
const losses = new Map<string, number>();

/** Whether the save folder, which may lie on a share, was there all the time while a file was worked on. */
export class Reach {
  #lossesBefore = 0;
  #looks: NodeJS.Timeout | undefined;

  constructor(private readonly folder: string) {}

  begin(): void {
    this.#lossesBefore = this.#losses;
    this.#looks = setInterval(() => void this.wasLost(), LOOK_EVERY_MS).unref();
  }

  end(): void {
    clearInterval(this.#looks);
  }

  async wasLost(): Promise<boolean> {
    if (!(await isFolderWithinReach(this.folder))) losses.set(this.folder, this.#losses + 1);
    return this.#losses > this.#lossesBefore;
  }

  /** Fails when it was not: what has gone wrong by then says nothing of the file. */
  async confirm(): Promise<void> {
    if (await this.wasLost()) throw new Error('저장 폴더 연결 끊김');
  }

  get #losses(): number {
    return losses.get(this.folder) ?? 0;
  }
}

/**
 * Works on a received file when its turn comes. If that fails while the file's share is away, it is done again when the
 * share is back. Until then others have their turn.
 */
export async function workWithinReach<T>(
  core: IntakeCore,
  queue: SerialQueue,
  {
    ref,
    policy: { baseDir },
    tries = 0,
  }: Pick<ReceivedFile, 'ref' | 'tries'> & { policy: Pick<OriginalsPolicy, 'baseDir'> },
  work: (reach: Reach) => Promise<T>,
): Promise<T> {
  const reach = new Reach(baseDir);
  for (;;) {
    const done = await queue.run(async () => {
      reach.begin();
      try {
        await reach.confirm();
        return { value: await work(reach) };
      } catch (error) {
        if (await reach.wasLost()) return null;
        throw error;
      } finally {
        reach.end();
      }
    });
    if (done) return done.value;
    core.logger.warn('[R2Service] 저장 폴더에 연결할 수 없어 기다림:', { file: ref.file });
    core.jobs.suspend(ref.fileKey);
    await core.unfinished.change(ref, { tries }); // The application may end now: that is no fault of the file.
    await tellWhenLate(core.mediator, 'intake_base', baseDir, whenWithinReach(baseDir));
    core.jobs.suspend(ref.fileKey, null);
  }
}
