import { dirname, parse, resolve, sep } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { KeyedQueue } from '../shared/serial.ts';
import { answerWithin, TimeLimitExceeded } from '../shared/timeLimit.ts';
import { fileExists, isFolder } from './files.ts';

/** Longest wait for a folder: a network share that is gone can take minutes to say so. */
export const ACCESS_TIMEOUT_MS = 5000;

const LONGEST_PAUSE_MS = 10_000;

const questions = new KeyedQueue();
/** Somebody has waited there in vain, and the answer is still to come. */
const silent = new Set<string>();

/**
 * Asks something about a folder that may lie on a share. A dead one keeps hold of each question, and with it of one of the
 * few threads through which this process reaches any file: it gets one question at a time, and none while it owes an answer.
 */
export async function askFolder<Answer>(folder: string, question: () => Promise<Answer>): Promise<Answer> {
  const share = shareOf(folder);
  if ([...silent].some((each) => share.startsWith(each))) throw new TimeLimitExceeded(ACCESS_TIMEOUT_MS);
  const answer = questions.run(share, question);
  try {
    return await answerWithin(ACCESS_TIMEOUT_MS, answer);
  } catch (error) {
    if (error instanceof TimeLimitExceeded) {
      silent.add(share);
      const isHeard = () => silent.delete(share);
      answer.then(isHeard, isHeard);
    }
    throw error;
  }
}

/** Whether a file can be had: one on a share that doesn't answer can't. */
export function isWithinReach(path: string): Promise<boolean> {
  return askFolder(dirname(path), () => fileExists(path)).catch(() => false);
}

export function isFolderWithinReach(path: string): Promise<boolean> {
  return askFolder(path, () => isFolder(path)).catch(() => false);
}

/** Whether somebody has taken a file away from below a folder that may lie on a share, and not the share has gone. */
export async function isTakenAway(path: string, folder: string): Promise<boolean> {
  // Asked twice: the share may be back only since the first answer.
  return !(await isWithinReach(path)) && (await isFolderWithinReach(folder)) && !(await isWithinReach(path));
}

const returns = new Map<string, Promise<void>>();

/** Those who wait for the same folder go on in their order. */
export function whenWithinReach(folder: string): Promise<void> {
  const known = returns.get(folder) ?? lookUntilThere(folder).finally(() => returns.delete(folder));
  returns.set(folder, known);
  return known;
}

/** Does again what failed while the folder was out of reach. */
export async function onceWithinReach<T>(folder: string, task: () => Promise<T>): Promise<T> {
  for (let wasThere = false; ; ) {
    try {
      return await task();
    } catch (error) {
      const isThere = await isFolderWithinReach(folder);
      // What the system refused is tried twice: the folder may be back only since the first failure.
      if (isThere && (wasThere || !(error as NodeJS.ErrnoException).syscall)) throw error;
      wasThere = isThere;
    }
    await whenWithinReach(folder);
  }
}

async function lookUntilThere(folder: string): Promise<void> {
  for (let wait = 500; !(await isFolderWithinReach(folder)); wait = Math.min(2 * wait, LONGEST_PAUSE_MS)) {
    await pause(wait, undefined, { ref: false });
  }
}

/** Only on Windows a path tells its drive or share. Elsewhere a folder answers for those below it. */
function shareOf(folder: string): string {
  return process.platform === 'win32' ? parse(resolve(folder)).root.toLowerCase() : resolve(folder) + sep;
}
