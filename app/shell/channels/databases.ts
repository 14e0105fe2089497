import { dirname, normalize } from 'node:path';
import { fileExists, isFolder } from '../../node/files.ts';
import type { DatabaseChannels, NestingSheetRecord, NestingSheetRow } from '../../shared/channels/index.ts';
import { messageOf } from '../../shared/errors.ts';
import type { Answers } from '../ChannelDesk.ts';
import type { ShellContext } from '../context.ts';
import { orFailure, present } from '../outcome.ts';

/** The job database and the sheet database. */
export function databaseAnswers({ services }: ShellContext): Answers<DatabaseChannels> {
  const jobs = () => present(services.get('db'), 'The job database');
  const sheets = () => present(services.get('sheetdb'), 'The sheet database');

  return {
    'jobs:add': (job) => jobs().addJob(job),
    'jobs:pickQueued': () => jobs().pickQueued(),
    'db:saveNestingSheetInfo': (info) =>
      orFailure(() => {
        jobs().respondToSaveNestingSheetInfo(info);
        return { ok: true };
      }),
    'db:getR2DownloadByFileName': ({ fileName }) => {
      try {
        return jobs().respondToGetR2DownloadByFileName({ file_name: fileName });
      } catch {
        return null; // The order's facts only decorate a list.
      }
    },
    'db:getNestingSheetInfo': async (range) => withFileChecks(jobs().respondToGetNestingSheetInfoByDate(range)),

    'sheetdb:getQueuedJobs': () => {
      try {
        return sheets().getQueuedJobs();
      } catch (error) {
        console.error(`[Shell] The sheet list could not be read: ${messageOf(error)}`);
        return [];
      }
    },
    'sheetdb:deleteJobs': (jobIds) => orFailure(() => sheets().deleteJobs(jobIds)),
    'sheetdb:completeJobs': (jobIds) => orFailure(() => sheets().completeJobs(jobIds)),
    'sheetdb:updateQuantity': (jobId, quantity) => orFailure(() => sheets().updateQuantity(jobId, quantity)),
    'sheetdb:updateDims': (jobId, widthMm, heightMm, pageCount) =>
      orFailure(() => sheets().updateDims(jobId, widthMm, heightMm, pageCount || 1)),
  };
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
      pdfExists: await fileExists(output),
      aiExists: await fileExists(output.replace(/\.pdf$/i, '.ai')),
      cutPath,
      cutExists: cutPath !== '' && (await fileExists(cutPath)),
    });
  }
  return records;
}
