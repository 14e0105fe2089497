import { isUnderWay } from '../../../shared/intake/outcomes.ts';
import type { IntakeCore } from '../IntakeCore.ts';
import type { ResultJobs } from '../jobs/resultRecord.ts';
import { intakeResultKey } from '../records/keys.ts';
import type { SubmissionFile } from './pdfSibling.ts';

/** Every file of a submission that this computer has received or is receiving, in this run or an earlier one. */
export async function submissionFiles({ jobs, results }: IntakeCore, submitId: string): Promise<SubmissionFile[]> {
  const live = jobs.jobsWhere(({ intake }) => intake?.submit_id === submitId);
  const receiving = live.flatMap((download) => {
    if (download.kind !== 'download') return [];
    const unzip = live.find(({ kind, fileKey }) => kind === 'unzip' && fileKey === download.fileKey);
    const { origName, file, contentCode } = download;
    return [submissionFile(origName || file, contentCode, { download, ...(unzip && { unzip }) })];
  });
  const record = await results.load(intakeResultKey(submitId, null));
  const known = [...Object.entries(record?.files ?? {}), ...Object.values(record?.pending ?? {}).map(byItsName)];
  return [
    ...receiving,
    ...known.map(([name, file]) => submissionFile(file.orig_name || name, file.content_code ?? null, file.jobs)),
  ];
}

function byItsName<File extends { name: string }>(file: File): [string, File] {
  return [file.name, file];
}

function submissionFile(
  orig: string,
  code: string | null,
  { download, unzip }: Pick<ResultJobs, 'download' | 'unzip'>,
): SubmissionFile {
  const zip = /\.zip$/i.test(orig) && !download?.summary?.['fromArchive'];
  const last = unzip ?? download;
  return { orig, code, zip, settled: !(zip && last && isUnderWay(last.state)) };
}
