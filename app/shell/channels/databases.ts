import { dirname, normalize } from 'node:path';
import type { NestingSheetRecord, NestingSheetRow } from '../../shared/channels.ts';
import { messageOf } from '../../shared/errors.ts';
import type { ShellContext } from '../context.ts';
import { exists, isFolder } from '../fileChecks.ts';
import { orFailure, present } from '../outcome.ts';

/** The job database and the sheet database. */
export function registerDatabaseChannels({ desk, services }: ShellContext): void {
  const jobs = () => present(services.get('db'), 'The job database');

  desk.answer('jobs:add', (job) => jobs().addJob(job));
  desk.answer('jobs:pickQueued', () => jobs().pickQueued());
  desk.answer('db:saveNestingSheetInfo', (info) =>
    orFailure(() => {
      jobs().respondToSaveNestingSheetInfo(info);
      return { ok: true };
    }),
  );
  desk.answer('db:getR2DownloadByFileName', ({ fileName }) => {
    try {
      return jobs().respondToGetR2DownloadByFileName({ file_name: fileName });
    } catch {
      return null; // The order's facts only decorate a list.
    }
  });
  desk.answer('db:getNestingSheetInfo', async (range) =>
    withFileChecks(jobs().respondToGetNestingSheetInfoByDate(range)),
  );

  const sheets = () => present(services.get('sheetdb'), 'The sheet database');

  desk.answer('sheetdb:getQueuedJobs', () => {
    try {
      return sheets().getQueuedJobs();
    } catch (error) {
      console.error(`[Shell] The sheet list could not be read: ${messageOf(error)}`);
      return [];
    }
  });
  desk.answer('sheetdb:deleteJobs', (jobIds) => orFailure(() => sheets().deleteJobs(jobIds)));
  desk.answer('sheetdb:completeJobs', (jobIds) => orFailure(() => sheets().completeJobs(jobIds)));
  desk.answer('sheetdb:updateQuantity', (jobId, quantity) => orFailure(() => sheets().updateQuantity(jobId, quantity)));
  desk.answer('sheetdb:updateDims', (jobId, widthMm, heightMm, pageCount) =>
    orFailure(() => sheets().updateDims(jobId, widthMm, heightMm, pageCount || 1)),
  );
}

/** The newest row of each output that still has its folder, with what is there of its files. */
async function withFileChecks(rows: readonly NestingSheetRow[]): Promise<NestingSheetRecord[]> {
  const records: NestingSheetRecord[] = [];
  const taken = new Set<string>();
  for (const row of rows) {
    const output = row.output_path;
    if (!output) continue;
    const key = normalize(output).toLowerCase();
    if (taken.has(key) || !(await isFolder(dirname(output)))) continue;
    taken.add(key);
    const cutPath = /_print\.pdf$/i.test(output) ? output.replace(/_print\.pdf$/i, '_cut.pdf') : '';
    records.push({
      ...row,
      pdfExists: await exists(output),
      aiExists: await exists(output.replace(/\.pdf$/i, '.ai')),
      cutPath,
      cutExists: cutPath !== '' && (await exists(cutPath)),
    });
  }
  return records;
}
