import { join } from 'node:path';
import { setImmediate as otherWork, setTimeout as pause } from 'node:timers/promises';
import { COPY_NOTES } from '../../app/shared/copyNote.ts';
import type { WatcherCounts, WatcherEvent } from '../../app/shared/engineCommands.ts';
import { messageOf } from '../../app/shared/errors.ts';
import { Inbox } from '../hotfolder/Inbox.ts';
import { type Intake, JobFolders } from '../hotfolder/JobFolders.ts';
import type { Command } from '../runCommand.ts';

const BETWEEN_LOOKS = 500;
/** Five summaries without progress let the application prepare what is there, so that no file holds up the others. */
const BETWEEN_SUMMARIES = 1000;

/** Runs until its process is ended. Network drives tell of no changes, so the folder is looked at again and again. */
export const run: Command<'watch_hotfolder'> = async ({ hotfolder_path, left_path, work_path, allowed_exts }) => {
  const copyNotes = join(work_path, COPY_NOTES);
  const folderAt = (path: string) => ({
    inbox: new Inbox(path, copyNotes),
    jobs: new JobFolders(path, work_path, allowed_exts),
  });
  const watched = folderAt(hotfolder_path);
  const left = left_path ? folderAt(left_path) : undefined;
  const report = new Report();
  for (;;) {
    const now = performance.now();
    for (const intake of watched.jobs.finishBegun()) report.intake(intake);
    await takeIn(watched, report, now);
    if (left) await takeIn(left, report, now);
    left?.inbox.close();
    report.summary(watched.inbox.waiting + (left?.inbox.waiting ?? 0), watched.inbox.error, now);
    await pause(BETWEEN_LOOKS);
  }
};

async function takeIn({ inbox, jobs }: { inbox: Inbox; jobs: JobFolders }, report: Report, now: number): Promise<void> {
  report.count('files_seen', inbox.look(now));
  for (const name of inbox.due(now)) {
    await otherWork(); // Such as noticing that the application has ended.
    try {
      if (!inbox.isComplete(name, now)) continue;
      report.intake(await jobs.take(name));
      inbox.taken(name);
    } catch (error) {
      if (inbox.failed(name, error, now)) report.gaveUp(name, messageOf(error));
    }
  }
}

const noCounts = (): WatcherCounts => ({ files_seen: 0, files_enqueued: 0, moved_to_bins: 0, errors: 0 });

/** Tells the application what happens, one line of JSON for each event. */
class Report {
  /** Since the last summary. */
  #counts = noCounts();
  readonly #totals = noCounts();
  #lastInbox = -1;
  #lastFolderError: string | undefined;
  #lastSummary = Number.NEGATIVE_INFINITY;

  count(what: keyof WatcherCounts, by = 1): void {
    this.#counts[what] += by;
    this.#totals[what] += by;
  }

  intake(intake: Intake): void {
    if ('job' in intake) {
      this.count('files_enqueued');
      this.#print({ event: 'queued', payload: intake.job });
    } else {
      this.count('moved_to_bins');
      this.#print({ event: 'unsupported_type', payload: { file: intake.refused } });
    }
  }

  gaveUp(file: string, error: string): void {
    this.count('errors');
    this.#print({ event: 'retry_exhausted', payload: { file, error } });
  }

  /** At once when the last file is taken, now and then while files wait, and never while nothing happens. */
  summary(inbox: number, folder_error: string | undefined, now: number): void {
    const isQuiet =
      inbox === this.#lastInbox &&
      folder_error === this.#lastFolderError &&
      Object.values(this.#counts).every((count) => count === 0);
    if (inbox ? now - this.#lastSummary < BETWEEN_SUMMARIES : isQuiet) return;
    this.#print({ event: 'summary', payload: { summary: { inbox_files: inbox, folder_error, ...this.#counts } } });
    this.#counts = noCounts();
    this.#lastInbox = inbox;
    this.#lastFolderError = folder_error;
    this.#lastSummary = now;
  }

  #print(event: WatcherEvent extends infer Each ? Omit<Each, 'totals'> : never): void {
    process.stdout.write(`${JSON.stringify({ ...event, totals: this.#totals })}\n`);
  }
}
