/*
 * Answers what became of a submission, either as counts for a list of rows or as the full list of
 * jobs for one row. Both go through the same lookup, which prefers the stored record together with
 * the tracker's live jobs and turns to the report lines in the customer's folder only when there
 * is neither. Only the detail then compares the jobs with the disk, so a summary can still count a
 * copy that has been deleted.
 */
import { messageOf } from '../../../shared/errors.ts';
import type { IntakeResultDetail, IntakeResultSummary } from '../../../shared/intake/intakeResults.ts';
import { submissionMoment } from '../../../shared/intake/localTime.ts';
import { orderIdentity } from '../../../shared/intake/orderIdentity.ts';
import { intakeFolderRef, intakeRowOrder } from '../../../shared/intake/orderInfo.ts';
import type { IntakeRowRef } from '../../../shared/intake/orderRow.ts';
import { parseReaccept } from '../../../shared/intake/reaccept.ts';
import type { CustomerFolders } from '../folders/CustomerFolders.ts';
import type { IntakeCore } from '../IntakeCore.ts';
import { intakeResultKey } from '../records/keys.ts';
import { resultsOfFolder } from './folderResults.ts';
import { annotateResultFiles } from './missingFiles.ts';
import { entriesToJobs, settleOutlineEntries } from './resultEntries.ts';
import { summarizeEntries } from './summarizeEntries.ts';

export type IntakeResultRow = { submit_id: string; key: string | null } & IntakeResultSummary;

/** What became of the submissions that a manager page lists. */
export class ResultViews {
  constructor(
    private readonly core: IntakeCore,
    private readonly folders: Pick<CustomerFolders, 'resolveIntakeFolderLadder'>,
  ) {}

  /** One for each row, in their order; a row of which nothing can be learned has the status "none". */
  async getIntakeResultSummaries(rows: readonly IntakeRowRef[]): Promise<IntakeResultRow[]> {
    const answers: IntakeResultRow[] = [];
    for (const row of rows) {
      const { submit_id } = row;
      // Caught for each row, so that one that fails is summed up as empty and the others still get
      // their answer. The detail has no such catch: there the error reaches the caller.
      const { entries } = await this.#resultsOf(row).catch((error) => {
        this.core.logger.warn('[R2Service] 접수 처리 결과 요약 실패:', messageOf(error));
        return { entries: [] };
      });
      answers.push({ submit_id, key: intakeResultKey(submit_id, null), ...summarizeEntries(entries) });
    }
    return answers;
  }

  async getIntakeResultDetail(row: IntakeRowRef): Promise<IntakeResultDetail> {
    const { source, folder, entries, key, intakes } = await this.#resultsOf(row);
    const order = intakeRowOrder(row);
    // The row's own notice wins; after it the record's intake is asked, then those of the live
    // jobs, and the first that parses is taken.
    const reaccept = order.reaccept ?? intakes.map(parseReaccept).find((found) => found !== null) ?? null;
    const { client_label, submitted_at, submit_id } = row;
    const intake = intakeFolderRef(client_label, submitted_at, { ...order, reaccept }, submit_id);
    // The key becomes part of the job ids, as in "r:7:0:download". Results from a folder come
    // without one, so it is derived from the row, with "x" as the last resort.
    const jobs = entriesToJobs(entries, { key: key ?? intakeResultKey(submit_id, folder) ?? 'x', folder, intake });
    // Changes the jobs in place, so it has to be awaited before they are returned.
    await annotateResultFiles(jobs, folder);
    return {
      source,
      folder,
      jobs,
      reaccept: reaccept && { notice_id: reaccept.noticeId, requested_at: reaccept.requestedAt || null },
    };
  }

  async #resultsOf(row: IntakeRowRef) {
    const { submit_id: id, client_label, submitted_at } = row;
    const { jobs, results, queuedOutlines } = this.core;
    // Without an id no job is looked for: an empty one would match the jobs of any other intake
    // whose id is empty.
    const live = id ? jobs.jobsWhere(({ intake }) => intake?.submit_id === id) : [];
    const key = intakeResultKey(id, null);
    const record = await results.load(key);
    const intakes = [record?.intake, ...live.map((job) => job.intake)];
    if (record || live.length > 0) {
      const entries = settleOutlineEntries(results.entries(record, live), queuedOutlines(key));
      // An empty folder counts as unknown, so the first live job that has one is asked next.
      const folder = record?.folder || live.find((job) => job.folder)?.folder || '';
      return { source: 'record' as const, folder, entries, key, intakes };
    }
    const order = intakeRowOrder(row);
    const ladder = await this.folders.resolveIntakeFolderLadder(client_label, submitted_at, order);
    // Folder lines don't say which submission they belong to; the customer and the moment of
    // submission are what sorts out those of others.
    const submission = { customer: orderIdentity(order), submittedAt: submissionMoment(submitted_at) };
    const found = await resultsOfFolder(ladder ?? [], submission);
    if (!found) return { source: 'none' as const, folder: '', entries: [], key: null, intakes };
    return { source: 'folder-index' as const, ...found, key: null, intakes };
  }
}
