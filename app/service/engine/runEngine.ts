import type { ChildProcess } from 'node:child_process';
import {
  type EngineCommandName,
  type EngineCommands,
  type EngineMessage,
  type EnginePayload,
  RUNS_IN,
} from '../../shared/engineCommands.ts';
import { withSecondTry } from './EngineEnded.ts';
import { getDaemon } from './pythonDaemon.ts';
import { type SpawnOptions, spawnPython } from './spawnPython.ts';

export interface EngineStep<Name extends EngineCommandName = EngineCommandName> {
  payload: EnginePayload<Name>;
  /** The step's name in the log. */
  label: string;
  /** In milliseconds, from the step's turn on; 0: none. */
  timeout: number;
  /** Gets the process, when the step has one of its own. */
  onStart?: (child: ChildProcess) => void;
}

/** Where commands run. */
export interface EngineBridge {
  /** The long-lived process; test `isReady` before each use. */
  getDaemon(): EngineDaemon | null | undefined;
  /** A process for one command. */
  spawnPython(run: SpawnOptions): { promise: Promise<number>; child?: ChildProcess };
}

export interface EngineDaemon {
  readonly isReady: boolean;
  send(request: Pick<SpawnOptions, 'payload' | 'timeout' | 'onMessage'>): { promise: Promise<number> };
}

const ENGINE: EngineBridge = { getDaemon, spawnPython };

/**
 * Has the engine carry out a command, where its row in `RUNS_IN` says, and answers the result. It fails when the engine
 * says so, or ends without a word of how it went. An engine that breaks down gets a second try.
 */
export function runEngine<Name extends EngineCommandName>(
  step: EngineStep<Name>,
  engine = ENGINE,
): Promise<EngineCommands[Name]['result']> {
  return withSecondTry(async () => {
    const { answer, failure } = await followRun(step, engine);
    if (answer?.ok) return answer;
    if (answer) throw new Error(answer.error || `[${step.label}] unknown error`, { cause: failure });
    throw failure ?? new Error('The engine ended without an answer');
  });
}

/**
 * The same for commands that tell of many files, one by one: a file that is no good doesn't make the run fail. It is not
 * repeated either, since only `onEach` knows for which files to ask again.
 */
export async function runEngineForEach(
  step: EngineStep & Pick<SpawnOptions, 'onStderr'>,
  onEach: (message: EngineMessage) => void,
): Promise<void> {
  const { failure } = await followRun({ ...step, onMessage: onEach });
  if (failure) throw failure;
}

/** The result of a command, or why there is none, with whatever else the engine says of that. */
export type EngineAnswer<Name extends EngineCommandName> =
  ({ ok: true } & EngineCommands[Name]['result']) | { ok: false; error?: string; [detail: string]: unknown };

export interface EndedRun<Name extends EngineCommandName> {
  /** What the engine said last of how it went; it counts, however its process ended after it. */
  answer: EngineAnswer<Name> | undefined;
  /** Why the run ended badly. */
  failure: unknown;
}

/** One run, to its end. It never fails. */
export async function followRun<Name extends EngineCommandName>(
  { onStart, onMessage, ...step }: EngineStep<Name> & Pick<SpawnOptions, 'onMessage' | 'onStderr'>,
  engine = ENGINE,
): Promise<EndedRun<Name>> {
  const run: EndedRun<Name> = { answer: undefined, failure: null };
  const listen = (message: EngineMessage) => {
    if (typeof message.ok === 'boolean') run.answer = message as EngineAnswer<Name>;
    onMessage?.(message);
  };
  const payload = step.payload as EnginePayload;
  const daemon = RUNS_IN[payload.type] === 'daemon' ? engine.getDaemon() : null;
  try {
    if (daemon?.isReady) {
      await daemon.send({ payload, timeout: step.timeout, onMessage: listen }).promise;
    } else {
      const { promise, child } = engine.spawnPython({ ...step, payload, onMessage: listen, logArgs: false });
      if (child) onStart?.(child);
      await promise;
    }
  } catch (error) {
    run.failure = error;
  }
  return run;
}
