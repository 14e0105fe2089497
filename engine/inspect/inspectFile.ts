import { open, stat } from 'node:fs/promises';
import { setTimeout } from 'node:timers/promises';
import { Worker } from 'node:worker_threads';
import type { EnginePayload } from '../../app/shared/engineCommands.ts';
import type { Inspection, InspectPhase } from '../../app/shared/intake/inspectCommand.ts';
import type { Send } from '../messages.ts';
import { mupdfWasm } from '../pdf/mupdfWasm.ts';
import type { SecondOpinion } from '../pdf/pdfium.ts';
import { openFailed } from './findings.ts';
import { checkFirstBytes } from './firstBytes.ts';
import { InspectionReport } from './InspectionReport.ts';
import type { ReaderNews, ReaderTask } from './reader.worker.ts';
import type { SecondReaderTask } from './secondReader.worker.ts';
import { steadyTime } from './steadyTime.ts';

/** The first reader keeps file positions in 32 bits. */
const LARGEST_FOR_FIRST = 2 ** 31 - 1;

/** In milliseconds. */
const TIME_TO_ANSWER = 2000;
const LONGEST_SILENCE = 30_000;
const CHECK_EVERY = 200;

/** Of the whole process, in bytes: a small file can unpack to more than any machine has. */
const MOST_MEMORY = 1.5 * 1024 ** 3;
const MOST_TRIES = 5;

/**
 * Inspects a file in threads of their own, and never waits for it in this one, which leads them. Whatever it does to them, the answer is there in time: a phase that hangs,
 * crashes or takes too much memory is left out, and the others go on in a new thread.
 */
export async function inspectFile(payload: EnginePayload<'intake_inspect'>, send: Send): Promise<Inspection> {
  const { input, deadline_s, deep_check_s } = payload;
  const until = steadyTime() + Math.max(deadline_s * 1000 - TIME_TO_ANSWER, (deadline_s * 1000) / 2);
  const stats = await stat(input).catch(missing);
  const size = stats?.size ?? 0;
  const report = new InspectionReport(size);
  if (!stats?.isFile()) return report.unreadable(openFailed('파일 없음'));
  const file = await open(input);
  const noPdf = await checkFirstBytes(file, size).finally(() => file.close());
  if (noPdf) return report.unreadable(noPdf);

  const isTooLarge = size > LARGEST_FOR_FIRST;
  const second = askSecondReader({ input, withSizes: isTooLarge }, until).then((opinion) =>
    report.addSecondOpinion(opinion),
  );
  if (!isTooLarge) await readThrough({ input, until, deepCheckMs: deep_check_s * 1000 }, report, send);
  await second;
  return report.result();
}

/** Nothing for a file that isn't there. */
function missing(error: NodeJS.ErrnoException): undefined {
  if (error.code !== 'ENOENT' && error.code !== 'ENOTDIR') throw error;
}

async function readThrough(task: Omit<ReaderTask, 'without'>, report: InspectionReport, send: Send): Promise<void> {
  const without: InspectPhase[] = [];
  for (let tries = 0; tries < MOST_TRIES; tries++) {
    const stoppedIn = await readInThread({ ...task, without }, (news) => {
      if ('stage' in news) send({ ok: true, ...report.partial(news.stage) });
      else if ('result' in news) report.add(news.phase, news.result, news.ms);
      else if ('phase' in news) send({ progress: true, ...news });
    });
    if (!stoppedIn) return;
    report.leaveOut(stoppedIn);
    without.push(stoppedIn);
    if (steadyTime() >= task.until) return;
  }
}

/** Answers the phase in which the thread failed or had to be stopped; nothing when it got to the end. */
function readInThread(task: ReaderTask, onNews: (news: ReaderNews) => void): Promise<InspectPhase | undefined> {
  const thread = new Worker(new URL('./reader.worker.js', import.meta.url), { workerData: { ...task, mupdfWasm } });
  let phase: InspectPhase = 'open';
  let lastNews = steadyTime();
  return new Promise((resolve) => {
    const watch = setInterval(() => {
      const isLate = steadyTime() > task.until + TIME_TO_ANSWER / 4;
      if (isLate || steadyTime() - lastNews > LONGEST_SILENCE || process.memoryUsage.rss() > MOST_MEMORY)
        void finish(phase);
    }, CHECK_EVERY);
    const finish = async (stoppedIn?: InspectPhase) => {
      clearInterval(watch);
      thread.removeAllListeners();
      thread.on('error', () => undefined);
      // The next thread needs its memory; one that is stuck in the system's code never ends.
      await Promise.race([thread.terminate(), setTimeout(TIME_TO_ANSWER / 4)]);
      resolve(stoppedIn);
    };
    thread.on('message', (news: ReaderNews) => {
      lastNews = steadyTime();
      if ('isDone' in news) return void finish();
      if ('phase' in news) ({ phase } = news);
      onNews(news);
    });
    thread.on('error', () => finish(phase));
    thread.on('exit', () => finish(phase));
  });
}

/** Nothing when it does not answer in time, or comes to grief: then nobody has checked the number of pages. */
function askSecondReader(task: SecondReaderTask, until: number): Promise<SecondOpinion | undefined> {
  const thread = new Worker(new URL('./secondReader.worker.js', import.meta.url), { workerData: task });
  return new Promise((resolve) => {
    const finish = (opinion?: SecondOpinion) => {
      clearTimeout(limit);
      thread.removeAllListeners();
      thread.on('error', () => undefined);
      void thread.terminate();
      resolve(opinion);
    };
    const limit = globalThis.setTimeout(finish, until - steadyTime());
    thread.on('message', finish);
    thread.on('error', (error) => {
      console.error(error);
      finish();
    });
    thread.on('exit', () => finish());
  });
}
