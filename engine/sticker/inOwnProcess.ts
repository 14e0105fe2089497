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
  let hasSlowModel = false;
  const waiting = payload.jobs.map(({ job_id }) => job_id);
  for (let jobId = waiting.shift(); jobId !== undefined; jobId = waiting.shift()) {
    child ??= fork(fileURLToPath(new URL('./sticker.child.js', import.meta.url)), {
      stdio: ['ignore', 'ignore', 'inherit', 'ipc'],
      // The library of the background model would else report each use to its maker.
      env: { ...process.env, ORT_DISABLE_TELEMETRY: '1' },
    });
    const ending = await doJob(child, { payload, jobId, hasSlowModel }, send);
    if (ending === 'done') continue;
    child.kill('SIGKILL');
    child = undefined;
    if (ending === 'crashed at the background' && !hasSlowModel) {
      // With an older C++ runtime of Windows, the model's library can be loaded and crashes at its first use.
      hasSlowModel = true;
      waiting.unshift(jobId);
    } else {
      hasSlowModel = false; // It is the picture.
      onCrash(jobId);
    }
  }
  child?.kill('SIGKILL');
}

/** "done": well or not. */
type Ending = 'done' | 'crashed at the background' | 'crashed' | 'endless';

function doJob(child: ChildProcess, task: StickerTask, send: Send): Promise<Ending> {
  let isAtBackground = task.payload.type !== 'creating_cutting_line';
  return new Promise((resolve) => {
    const finish = (ending: Ending) => {
      clearTimeout(limit);
      child.removeAllListeners();
      child.on('error', () => undefined); // Of ending it.
      resolve(ending);
    };
    const limit = setTimeout(finish, LONGEST_JOB, 'endless');
    child.on('message', (answer: StickerAnswer) => {
      if ('isDone' in answer) return finish('done');
      isAtBackground = false;
      send(answer.message);
    });
    child.on('exit', () => finish(isAtBackground ? 'crashed at the background' : 'crashed'));
    child.on('error', () => finish('crashed'));
    child.send(task);
  });
}
