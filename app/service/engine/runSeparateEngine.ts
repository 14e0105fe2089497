import type { ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { constants, setPriority } from 'node:os';
import type { EngineCommandName, EngineMessage, EnginePayload } from '../../shared/engineCommands.ts';
import { messageOf } from '../../shared/errors.ts';
import { answerWithin } from '../../shared/timeLimit.ts';
import { EngineEnded } from './EngineEnded.ts';
import { hasEnded } from './engineProcesses.ts';
import { type EngineAnswer, followRun } from './runEngine.ts';

/** A process that was killed is gone in moments, unless it is stuck in a drive that doesn't answer. */
const END_LIMIT_MS = 15_000;

export interface SeparateRun<Name extends EngineCommandName = EngineCommandName> {
  /** What the engine said last of how it went; it counts, however the process ended after it. */
  answer: EngineAnswer<Name> | undefined;
  /** Why the process ended badly. */
  failure: string | null;
  /** False: this engine has no such command. */
  isKnown: boolean;
}

interface SeparateCommand<Name extends EngineCommandName> {
  payload: EnginePayload<Name>;
  /** The run's name in the log. */
  label: string;
  limitMs: number;
  /** Everything else on the computer goes first. */
  isBackground?: boolean;
  onProgress?: ((progress: EngineMessage) => void) | undefined;
}

/**
 * Runs a command in a process of its own, since a large file may take minutes. It never fails, and at its end the process
 * is gone and writes nothing more. When the application closes in the middle of it, nobody hears of it again: half a run
 * must not pass for a result.
 */
export async function runSeparateEngine<Name extends EngineCommandName>({
  payload,
  label,
  limitMs,
  isBackground = false,
  onProgress,
}: SeparateCommand<Name>): Promise<SeparateRun<Name>> {
  let child: ChildProcess | undefined;
  let isKnown = true;
  const { answer, failure } = await followRun({
    payload,
    label,
    timeout: limitMs,
    onStart: (started) => {
      child = started;
      if (isBackground) giveWay(started.pid);
    },
    onMessage: (message) => {
      if (message.progress) onProgress?.(message);
    },
    onStderr: (line) => {
      if (line.includes(`not type '${payload.type}'`)) isKnown = false;
    },
  });
  if (failure instanceof EngineEnded && failure.onPurpose) return new Promise(() => undefined);
  if (child?.pid && !hasEnded(child)) await answerWithin(END_LIMIT_MS, once(child, 'exit')).catch(() => undefined);
  return { answer, failure: failure === null ? null : messageOf(failure), isKnown };
}

function giveWay(pid: number | undefined): void {
  try {
    if (pid) setPriority(pid, constants.priority.PRIORITY_BELOW_NORMAL);
  } catch {
    // It has ended already, or the system doesn't let us: then it is as fast as the others.
  }
}

/** What came of a command that tells it by a status. Where it ended without one, the code says why. */
export function outcomeOf<Outcome extends { status: string }>({
  answer,
  failure,
  isKnown,
}: SeparateRun): Outcome | { status: 'failed'; code: string } {
  if (!isKnown) return { status: 'failed', code: 'engine_unsupported' };
  const { ok: _, ...outcome } = { ...answer } as { ok?: boolean } & Partial<Outcome>;
  if (outcome.status) return outcome as unknown as Outcome;
  return { status: 'failed', code: failure?.includes('Process timeout') ? 'timeout' : 'unexpected' };
}
