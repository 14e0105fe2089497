import { basename } from 'node:path';
import { messageOf } from '../../shared/errors.ts';
import { SerialQueue } from '../../shared/serial.ts';
import { fileExists, isFolder } from '../base/files.ts';
import type { UnpackedArchive } from './archives/openArchive.ts';
import type { IntakeCore } from './IntakeCore.ts';
import { refResultKey } from './records/keys.ts';
import type { ReceivedFile } from './steps.ts';

interface RoadsOn {
  receive(file: ReceivedFile): void;
  reopen(zip: ReceivedFile, unpacked: UnpackedArchive, files: readonly ReceivedFile[]): Promise<void>;
  /** The web service doesn't know that a file is here, and will list it once more. */
  expectListed(key: string): void;
}

/** Received files in the middle of which an earlier run has ended. */
export class LeftFiles {
  readonly #calls = new SerialQueue();
  #files: Map<string, ReceivedFile> | null = null;

  constructor(
    private readonly core: IntakeCore,
    private readonly roads: RoadsOn,
  ) {}

  /** Takes them up as if they had just come. Those that are out of reach wait for the next call. It never fails. */
  goOn(): Promise<void> {
    return this.#calls.run(async () => {
      try {
        this.#files ??= await this.core.unfinished.left();
        await this.#process(await this.#takeUp(this.#files));
      } catch (error) {
        this.core.logger.warn('[R2Service] 중단된 파일을 이어서 처리하지 못함:', messageOf(error));
      }
    });
  }

  async #takeUp(left: Map<string, ReceivedFile>): Promise<ReceivedFile[]> {
    const { jobs, results, unfinished } = this.core;
    const taken = new Map<string, ReceivedFile>();
    for (const [key, { renamedTo = '', ...file }] of left) {
      if (!(await isFolder(file.policy.baseDir))) continue; // It may be a share that is not connected yet.
      left.delete(key);
      const filePath = (await fileExists(renamedTo)) ? renamedTo : file.filePath;
      if (!(await fileExists(filePath))) {
        unfinished.end(key);
        continue;
      }
      if (file.untoldKey) this.roads.expectListed(file.untoldKey);
      const { fileKey: _, ...about } = { ...file.ref, file: basename(filePath) };
      await results.forgetFile(refResultKey(about), key);
      const fileKey = jobs.add('download', { ...about, path: filePath });
      if (file.archive) jobs.update(fileKey, { summary: { fromArchive: file.archive.zipName } });
      taken.set(key, { ...file, filePath, ref: { ...about, fileKey } });
    }
    // Both know it by the same key, however soon the application ends again.
    for (const key of new Set([...taken.values()].map(({ ref }) => refResultKey(ref)))) await results.save(key);
    for (const [key, file] of taken) {
      void unfinished.begin(file);
      unfinished.end(key);
    }
    return [...taken.values()];
  }

  async #process(files: readonly ReceivedFile[]): Promise<void> {
    const alone = new Set(files);
    for (const zip of files) {
      const { unpacked } = zip;
      if (!unpacked) continue;
      const members = files.filter(({ archive }) => archive?.recordBase === unpacked.recordBase);
      for (const file of [zip, ...members]) alone.delete(file);
      await this.roads.reopen(zip, unpacked, members);
    }
    for (const file of alone) this.roads.receive(file);
    for (const { ref } of files) this.core.jobs.finish(ref.fileKey, 'done');
  }
}
