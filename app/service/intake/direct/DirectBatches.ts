import { dirname, join } from 'node:path';
import { askFolder } from '../../../node/askFolder.ts';
import { fileExists } from '../../../node/files.ts';
import { inTurns } from '../../../node/inTurns.ts';
import {
  type DirectBatchDetail,
  type DirectBatchRow,
  isDirectId,
  isDirectIntake,
} from '../../../shared/intake/directIntake.ts';
import type { IntakeJob, IntakeRef } from '../../../shared/intake/intakeJobs.ts';
import { localParts } from '../../../shared/intake/localTime.ts';
import type { IntakeCore } from '../IntakeCore.ts';
import { annotateResultFiles } from '../jobs/missingFiles.ts';
import { entriesToJobs, type IntakeResultEntry, settleOutlineEntries } from '../jobs/resultEntries.ts';
import type { IntakeResultRecord } from '../jobs/resultRecord.ts';
import { summarizeEntries } from '../jobs/summarizeEntries.ts';
import { directKey } from '../records/keys.ts';

const LISTED_MS = 30 * 86_400_000;
const MOST_LISTED = 100;
const MOST_PARENTS = 8;

export type DirectBatchRecord = IntakeResultRecord & { intake: IntakeRef & { direct_id: string } };

/** What became of the batches of files that the user has put in. */
export class DirectBatches {
  /** Taken off the list in this run. Their last jobs are still known for a while, and no longer count. */
  readonly #removed = new Set<string>();

  constructor(private readonly core: IntakeCore) {}

  /** The latest first. */
  async list(): Promise<DirectBatchRow[]> {
    const oldest = Date.now() - LISTED_MS;
    const batches = (await this.recent())
      .map((record) => ({ record, at: Date.parse(record.direct?.at ?? '') || record.created_at }))
      .filter(({ at }) => at >= oldest)
      .sort((a, b) => b.at - a.at)
      .slice(0, MOST_LISTED);

    const rows: DirectBatchRow[] = [];
    const turn = inTurns();
    for (const { record, at } of batches) {
      const { direct, folder, intake } = record;
      const summary = summarizeEntries(this.entriesOf(record));
      const files = direct?.files ?? summary.files;
      const folderExists = await askFolder(baseOf(folder), () => fileExists(folder)).catch(() => false);
      rows.push({ ...summary, id: intake.direct_id, at, files, entries: summary.files, folderExists });
      await turn();
    }
    return rows;
  }

  /** Null for what is no id of a batch. */
  async detail(id: string): Promise<DirectBatchDetail | null> {
    if (!isDirectId(id)) return null;
    const key = directKey(id);
    const record = await this.core.results.load(key);
    const live = this.#liveJobs(id);
    const folder = record?.folder || live[0]?.folder || '';
    const intake = record?.intake ?? live[0]?.intake ?? null;
    const jobs = entriesToJobs(this.#entries(key, record, live), { key, folder, intake });
    await annotateResultFiles(jobs, folder);
    return { source: intake ? 'record' : 'none', id, at: record?.direct?.at ?? null, folder, jobs };
  }

  /** Where the files of a batch are, or the nearest folder above that is still there. */
  async folder(id: string): Promise<string | null> {
    if (!isDirectId(id)) return null;
    const record = await this.core.results.load(directKey(id));
    let folder = record?.folder || this.#liveJobs(id)[0]?.folder;
    for (let parents = 0; folder && parents <= MOST_PARENTS; parents += 1) {
      if (await fileExists(folder)) return folder;
      folder = dirname(folder);
    }
    return null;
  }

  /** Takes batches off the list. Their folders stay, with everything in them. */
  async remove(ids: readonly string[]): Promise<Record<'deleted' | 'busy' | 'missing', string[]>> {
    const answer = { deleted: [] as string[], busy: [] as string[], missing: [] as string[] };
    for (const id of ids) answer[await this.#remove(id)].push(id);
    const { deleted, busy, missing } = answer;
    for (const id of deleted) this.core.mediator.notification('IntakeDirectChanged', { id, removed: true });
    if (deleted.length + busy.length > 0) {
      const counts = { deleted: deleted.length, busy: busy.length, missing: missing.length };
      this.core.logger.log('[R2Service] 직접 접수 목록에서 지움:', counts);
    }
    return answer;
  }

  /** The records of a month and more. */
  async recent(): Promise<DirectBatchRecord[]> {
    const { y, mo } = localParts(new Date(Date.now() - LISTED_MS));
    const keys = await this.core.results.keys({ monthFrom: `${y}-${mo}` });
    const records: DirectBatchRecord[] = [];
    for (const key of keys.filter((each) => each.startsWith(directKey('')))) {
      const record = await this.core.results.load(key);
      if (isDirectBatch(record)) records.push(record);
    }
    return records;
  }

  /** The files of a batch as they are now. */
  entriesOf(record: DirectBatchRecord): IntakeResultEntry[] {
    return this.#entries(record.key, record, this.#liveJobs(record.intake.direct_id));
  }

  #entries(key: string, record: Readonly<IntakeResultRecord> | null, live: readonly IntakeJob[]): IntakeResultEntry[] {
    return settleOutlineEntries(this.core.results.entries(record, live), this.core.queuedOutlines(key));
  }

  #liveJobs(id: string): IntakeJob[] {
    return this.#removed.has(id) ? [] : this.core.jobs.jobsWhere(({ intake }) => intake?.direct_id === id);
  }

  async #remove(id: string): Promise<'deleted' | 'busy' | 'missing'> {
    const key = directKey(id);
    const record = isDirectId(id) ? await this.core.results.load(key) : null;
    if (!isDirectBatch(record) || record.intake.direct_id !== id) return 'missing';
    if (this.#isBusy(record)) return 'busy';
    if (!(await this.core.results.remove(key))) return 'missing';
    this.#removed.add(id);
    return 'deleted';
  }

  #isBusy(record: DirectBatchRecord): boolean {
    const { status, outline } = summarizeEntries(this.entriesOf(record));
    const isOutlined = outline?.state === 'queued' || outline?.state === 'running';
    return status === 'running' || isOutlined || Boolean(this.core.queuedOutlines(record.key)?.size);
  }
}

/** Their save folder, which may be another one today: below it lie year, month, day, the day's batches, and each batch. */
const baseOf = (folder: string) => join(folder, '../../../../..');

export function isDirectBatch(record: Readonly<IntakeResultRecord> | null): record is DirectBatchRecord {
  return isDirectIntake(record?.intake);
}
