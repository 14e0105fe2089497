import { type ChildProcess, fork } from 'node:child_process';
import { fileURLToPath } from 'node:url';
import type { Send } from '../messages.ts';
import type { StickerAnswer, StickerPayload, StickerTask } from './sticker.child.ts';

/** In milliseconds. A picture takes a few seconds. */
const LONGEST_JOB = 3 * 60_000;

/**
 * Carries out the jobs of a command one after another in a process of their own: the libraries for pictures can neither
 * be ended with a thread nor give back all their memory. When a picture brings the process down, the next one gets a
 * new one; `onCrash` tells of the job.
 */
export async function inOwnProcess(payload: StickerPayload, send: Send, onCrash: (jobId: string) => void) {
  let child: ChildProcess | undefined;
  for (const { job_id: jobId } of payload.jobs) {
    child ??= fork(fileURLToPath(new URL('./sticker.child.js', import.meta.url)), {
      stdio: ['ignore', 'ignore', 'inherit', 'ipc'],
      // The library of the background model would else report each use to its maker.
      env: { ...process.env, ORT_DISABLE_TELEMETRY: '1' },
    });
    const isDone = await doJob(child, { payload, jobId }, send);
    if (isDone) continue;
    onCrash(jobId);
    child.kill('SIGKILL');
    child = undefined;
  }
  child?.kill('SIGKILL');
}

/** Whether the process has done it, well or not. */
function doJob(child: ChildProcess, task: StickerTask, send: Send): Promise<boolean> {
  return new Promise((resolve) => {
    const finish = (isDone: boolean) => {
      clearTimeout(limit);
      child.removeAllListeners();
      child.on('error', () => undefined); // Of ending it.
      resolve(isDone);
    };
    const limit = setTimeout(finish, LONGEST_JOB, false);
    child.on('message', (answer: StickerAnswer) => {
      if ('message' in answer) send(answer.message);
      else finish(true);
    });
    child.on('exit', () => finish(false));
    child.on('error', () => finish(false));
    child.send(task);
  });
}
