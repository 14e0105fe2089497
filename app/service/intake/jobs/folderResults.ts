/*
 * Rebuilds results from what lies in a customer's folder: the report lines and the fixed copies
 * next to them. The candidates are tried in order, and the first folder with a line that is not
 * older than the submission supplies the whole answer; folders are never merged. Each of its lines
 * becomes an entry whose jobs are all done, since a line tells of nothing under way.
 */
import { basename, dirname, join, parse } from 'node:path';
import { fileExists } from '../../../node/files.ts';
import { finalFixName } from '../../../shared/intake/madeNames.ts';
import { isReacceptDirName } from '../../../shared/intake/reaccept.ts';
import type { OrderIdentity } from '../../../shared/intake/receivedFile.ts';
import { readFolderLines } from '../records/folderLines.ts';
import type { InspectReportBlock } from '../report/fileBlock.ts';
import type { IntakeResultEntry } from './resultEntries.ts';
import type { ResultJob, ResultJobs } from './resultRecord.ts';

/**
 * What a folder's report lines tell of a submission that has no record (any more); null when none of the folders has any.
 * The folder of the customer's other files of that day shows those too, unless they came before it.
 */
export async function resultsOfFolder(
  candidates: readonly string[],
  { customer, submittedAt }: { customer: OrderIdentity | null; submittedAt: number | null },
): Promise<{ folder: string; entries: IntakeResultEntry[] } | null> {
  // The first candidate is taken as the submission's own folder, and the others are measured
  // against it. An empty list never enters the loop and ends in null.
  const [exact = ''] = candidates;
  // Files that were sent again have a folder of their own: those of the first time are not theirs.
  const isSentAgain = (folder: string) => isReacceptDirName(basename(folder));
  // The first candidate needs no proof; any other must bear the customer's name at its start. A
  // folder for files sent again is judged by the name of its parent.
  const isCustomers = (folder: string) => {
    const own = isSentAgain(folder) ? dirname(folder) : folder;
    return folder === exact || (customer !== null && basename(own).normalize().startsWith(customer.name));
  };
  for (const folder of candidates) {
    if (isSentAgain(folder) !== isSentAgain(exact) || !isCustomers(folder)) continue;
    const { files } = await readFolderLines(folder);
    // A line without a readable time gives NaN, which is never smaller, so it is kept. Without a
    // submission time the limit is 0, and no line since 1970 is too old.
    const isOlder = ({ at }: InspectReportBlock) => Date.parse(at ?? '') < (submittedAt ?? 0);
    const blocks = Object.entries(files).filter(([, block]) => !isOlder(block));
    if (blocks.length === 0) continue;
    const entries = blocks.map(async ([name, block]) => ({
      name,
      path: join(folder, name),
      fileKey: '',
      jobs: await jobsOf(folder, name, block),
    }));
    return { folder, entries: await Promise.all(entries) };
  }
  return null;
}

async function jobsOf(folder: string, name: string, { level, at }: InspectReportBlock): Promise<ResultJobs> {
  // An unreadable time gives NaN, which becomes null here.
  const endedAt = Date.parse(at ?? '') || null;
  const done = (summary: ResultJob['summary']): ResultJob => {
    return { state: 'done', summary, queuedAt: null, startedAt: null, endedAt };
  };
  const there = async (wanted: string) => {
    const path = join(folder, wanted);
    return (await fileExists(path)) ? { name: wanted, path } : null;
  };

  const stem = parse(name).name;
  const final = await there(finalFixName(name));
  const structure = await there(`${stem}_구조보정.pdf`);
  const fonts = await there(`${stem}_폰트보정.pdf`);
  // The copy that went through both steps is preferred; the one with colours alone is looked for
  // only when that is not there.
  const colours = (await there(`${stem}_폰트보정_별색변환.pdf`)) ?? (await there(`${stem}_별색변환.pdf`));
  // Only copies found on the disk get a job, so one that was deleted leaves no trace here. The
  // report path stays null until annotateResultFiles finds the folder's report.
  return {
    download: done(null),
    inspect: done({ level: level || 'caution', reportPath: null, ...(final && { final: { ...final, applied: [] } }) }),
    ...(structure && {
      structfix: done({ status: 'created', outName: structure.name, outPath: structure.path, actions: [] }),
    }),
    ...(fonts && { fontfix: done({ status: 'created', fixedName: fonts.name, fixedPath: fonts.path, counts: null }) }),
    ...(colours && {
      spot2cmyk: done({
        status: 'created',
        outName: colours.name,
        outPath: colours.path,
        fromFontfix: colours.name.includes('_폰트보정'),
      }),
    }),
  };
}
