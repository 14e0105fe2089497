import { rename } from 'node:fs/promises';
import { basename } from 'node:path';
import { isFolderWithinReach, whenWithinReach } from '../../node/askFolder.ts';
import { fileExists } from '../../node/files.ts';
import { messageOf } from '../../shared/errors.ts';
import { SerialQueue } from '../../shared/serial.ts';
import { tellWhenLate } from '../base/tellWhenLate.ts';
import type { UnpackedArchive } from './archives/openArchive.ts';
import type { IntakeCore } from './IntakeCore.ts';
import { findInspectRecord } from './records/inspectRecord.ts';
import { refResultKey } from './records/keys.ts';
import type { ReceivedFile } from './steps.ts';
import type { UnfinishedFile } from './UnfinishedFiles.ts';

interface RoadsOn {
  receive(file: ReceivedFile): void;
  reopen(zip: ReceivedFile, unpacked: UnpackedArchive, files: readonly ReceivedFile[]): Promise<void>;
  /** The web service doesn't know that a file is here, and will list it once more. */
  expectListed(key: string): void;
}

/** Received files in the middle of which an earlier run has ended. */
export class LeftFiles {
  readonly #calls = new SerialQueue();
  #files: Map<string, UnfinishedFile> | null = null;
  readonly #awaited = new Set<string>();
  readonly #expected = new Set<string>();

  constructor(
    private readonly core: IntakeCore,
    private readonly roads: RoadsOn,
  ) {}

  /** Takes them up as if they had just come. Those that are out of reach follow later. It never fails. */
  goOn(): Promise<void> {
    return this.#calls.run(async () => {
      try {
        this.#files ??= await this.core.unfinished.left((files) => this.#tellOf(files));
        await this.#process(await this.#takeUp(this.#files));
      } catch (error) {
        this.core.logger.warn('[R2Service] 중단된 파일을 이어서 처리하지 못함:', messageOf(error));
      }
    });
  }

  async #tellOf(givenUp: readonly UnfinishedFile[]): Promise<void> {
    this.core.logger.warn('[R2Service] 처리할 때마다 종료되어 더 시도하지 않는 파일:', givenUp.length);
    const trouble = {
      kind: 'filesGivenUp',
      files: givenUp.map(({ ref }) => ref.file),
      about: givenUp.map(({ filePath }) => filePath),
    } as const;
    await this.core.mediator.request('KeepUntilRead', { spot: 'intake_left', trouble });
  }

  async #takeUp(left: Map<string, UnfinishedFile>): Promise<UnfinishedFile[]> {
    const { jobs, results, unfinished } = this.core;
    const taken = new Map<string, UnfinishedFile>();
    for (const [key, { renamedTo, movedTo, from, ...file }] of left) {
      const { baseDir } = file.policy;
      const filePath = await findWithin(baseDir, [renamedTo ?? file.filePath, file.filePath], movedTo);
      if (filePath === undefined) {
        if (!from) this.#expectListed(file); // Else it would be fetched again meanwhile, and printed twice.
        this.#goOnWithin(baseDir); // It may be a share that is not connected yet.
        continue;
      }
      left.delete(key);
      if (from && (await fileExists(from))) {
        unfinished.end(key); // It never got its place: the web service will name it again.
        continue;
      }
      if (!filePath) {
        // Nothing more can be done to it: it may have been deleted as the last of its steps.
        const record = file.contentCode && (await findInspectRecord(file.contentCode));
        await results.markProcessed(file.ref, record, key);
        unfinished.end(key);
        continue;
      }
      this.#expectListed(file);
      const { fileKey: _, ...about } = { ...file.ref, file: basename(filePath) };
      await results.forgetFile(refResultKey(about), key);
      const fileKey = jobs.add('download', { ...about, path: filePath });
      if (file.archive) jobs.update(fileKey, { summary: { fromArchive: file.archive.zipName } });
      taken.set(key, { ...file, filePath, ref: { ...about, fileKey } });
    }
    // Both know it by the same key, however soon the application ends again.
    for (const key of new Set([...taken.values()].map(({ ref }) => refResultKey(ref)))) await results.save(key);
    await unfinished.takeOver(taken);
    return [...taken.values()];
  }

  /** Once: it may be listed anew when the web service knows of it. */
  #expectListed({ untoldKey }: UnfinishedFile): void {
    if (!untoldKey || this.#expected.has(untoldKey)) return;
    this.#expected.add(untoldKey);
    this.roads.expectListed(untoldKey);
  }

  #goOnWithin(folder: string): void {
    if (this.#awaited.has(folder)) return;
    this.#awaited.add(folder);
    void tellWhenLate(this.core.mediator, 'intake_base', folder, whenWithinReach(folder)).then(() => {
      this.#awaited.delete(folder);
      return this.goOn();
    });
  }

  async #process(files: readonly UnfinishedFile[]): Promise<void> {
    for (const zip of files) {
      const { unpacked } = zip;
      if (!unpacked) continue;
      const members = files.filter(({ archive }) => archive?.recordBase === unpacked.recordBase);
      await this.roads.reopen(zip, unpacked, members);
    }
    for (const file of files) if (!file.unpacked) this.roads.receive(file);
    for (const { ref } of files) this.core.jobs.finish(ref.fileKey, 'done');
  }
}

/** Where the file is now; null when it is gone, undefined while the folder is out of reach. */
async function findWithin(
  folder: string,
  places: [string, string],
  movedTo: string | undefined,
): Promise<string | null | undefined> {
  let found: string | null = null;
  // Twice: the folder may go out of reach just now, and even be back.
  for (let looks = 0; looks < 2 && !found; looks++) {
    if (!(await isFolderWithinReach(folder))) return undefined;
    found = await backInPlace(places, movedTo);
  }
  return found;
}

/** Null when it is gone. One that was put away already comes back, since its steps begin anew. */
async function backInPlace(places: [string, string], movedTo: string | undefined): Promise<string | null> {
  for (const place of places) if (await fileExists(place)) return place;
  if (!movedTo) return null;
  const [place] = places;
  return rename(movedTo, place).then(
    () => place,
    () => null,
  );
}
