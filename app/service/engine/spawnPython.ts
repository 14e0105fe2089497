import { ChildProcess } from 'node:child_process';
import { existsSync } from 'node:fs';
import { dirname, resolve } from 'node:path';
import { type EngineMessage, type EnginePayload, readReply } from '../../shared/engineCommands.ts';
import { messageOf } from '../../shared/errors.ts';
import { readLines } from '../../shared/lines.ts';
import { Config } from '../../shared/mediator/Config.ts';
import { answerWithin, TimeLimitExceeded } from '../../shared/timeLimit.ts';
import { debugLog, renewDebugLog } from './debugLog.ts';
import { EngineEnded } from './EngineEnded.ts';
import {
  endProcessTree,
  engineProgram,
  hasEnded,
  killProcess,
  killProcessTree,
  startEngineProcess,
  wasToEnd,
  writePayloadFile,
} from './engineProcesses.ts';

/** Windows allows 32,767 characters for a whole command line, in which every quote of the JSON counts twice. */
const LONGEST_ARGUMENT = 16_000;

/** How long a process may take to end once its run is done: Node.js can hang in its own exit. */
const END_LIMIT_MS = 3000;

export interface SpawnOptions {
  payload: EnginePayload;
  cmd?: string;
  /** Limit for the whole run in milliseconds; 0: none. */
  timeout?: number;
  onMessage?: (message: EngineMessage) => void;
  /** Gets every line of standard output, messages included. */
  onStdout?: (line: string) => void;
  onStderr?: (line: string) => void;
  /** The run's name in the log. */
  label?: string;
  /** False keeps the payload, which may name customers, out of the log. */
  logArgs?: boolean;
}

export interface EngineRun {
  /** Fulfilled with 0 or rejected, after the last line of output has been handed on. */
  promise: Promise<0>;
  child: ChildProcess;
}

const LOG = 'spawn-debug.log';
const log = debugLog(LOG);

/** To be called once a run, before the first process. */
export const startSpawnLog = () => renewDebugLog(LOG);

/** The live runs, each with what removes its payload file. */
const live = new Map<ChildProcess, () => void>();

/** Carries out one engine command in a process of its own. */
export function spawnPython(options: SpawnOptions): EngineRun {
  const { label = 'Python' } = options;
  let removePayload = () => {};
  let child: ChildProcess;
  try {
    ({ child, removePayload } = start(options, label));
  } catch (error) {
    log(`[${label}] SPAWN ERROR: ${messageOf(error)}`);
    return { promise: Promise.reject(error), child: new ChildProcess() };
  }
  live.set(child, removePayload);
  const promise = followToItsEnd(child, options, label).finally(() => {
    live.delete(child);
    removePayload();
  });
  return { promise, child };
}

/** Ends every run at once; each still settles through the end of its process. */
export function killAllSpawnedProcesses(): void {
  for (const [child, removePayload] of live) {
    killProcess(child);
    removePayload();
  }
  live.clear();
}

function start({ payload, cmd = 'convert', logArgs = true }: SpawnOptions, label: string) {
  const { program, script, workingFolder, isDev } = engineToStart();
  const json = JSON.stringify(payload);
  log(`[${label}] spawn: isDev=${isDev}, execPath=${program}, cwd=${workingFolder}, exists=${existsSync(program)}`);
  log(
    logArgs
      ? `[${label}] args: ${[...script, cmd, '--json', json].join(' ').slice(0, 500)}`
      : `[${label}] args: ${cmd} type=${payload.type ?? ''} (payload 생략)`,
  );
  const file = Buffer.byteLength(json) > LONGEST_ARGUMENT ? writePayloadFile(json) : null;
  const args = [...script, cmd, ...(file ? ['--json-file', file.path] : ['--json', json])];
  try {
    const child = startEngineProcess(program, args, { workingFolder, input: 'ignore' });
    return { child, removePayload: () => file?.remove() };
  } catch (error) {
    file?.remove();
    throw error;
  }
}

function engineToStart() {
  const { pythonPath, cliPath } = Config.instance;
  if (!pythonPath) {
    const program = engineProgram();
    return { program, script: [], workingFolder: dirname(program), isDev: false };
  }
  const script = resolve(cliPath);
  return { program: resolve(pythonPath), script: [script], workingFolder: dirname(script), isDev: true };
}

async function followToItsEnd(child: ChildProcess, options: SpawnOptions, label: string): Promise<0> {
  const { timeout = 0 } = options;
  const end = endOfRun(child, options, label);
  if (timeout <= 0) return end;
  try {
    return await answerWithin(timeout, end);
  } catch (error) {
    if (!(error instanceof TimeLimitExceeded)) throw error;
    log(`[${label}] TIMEOUT (${timeout}ms)`);
    if (!hasEnded(child)) endProcessTree(child);
    else if (child.pid) killProcessTree(child.pid); // What it started and left behind still holds its output.
    throw new Error(`[${label}] Process timeout (${timeout}ms)`);
  }
}

/**
 * A message printed just before the exit may arrive after it, so a run ends with its process and its output. How it
 * went is what the engine said last; an engine that said nothing of it is judged by its exit.
 */
async function endOfRun(child: ChildProcess, listeners: SpawnOptions, label: string): Promise<0> {
  let said: number | undefined;
  let limit: NodeJS.Timeout | undefined;
  const onDone = (exitCode = 0) => {
    said = exitCode;
    limit = setTimeout(() => {
      log(`[${label}] is done, but does not end`);
      killProcess(child);
    }, END_LIMIT_MS);
  };
  const exit = new Promise<number | null>((resolve, reject) => {
    child.once('error', (error) => {
      log(`[${label}] SPAWN ERROR: ${error.message}`);
      reject(error);
    });
    child.once('exit', (code) => {
      log(`[${label}] exited with code ${code}`);
      resolve(code);
    });
  });
  const [code] = await Promise.all([exit, readOutput(child, listeners, label, onDone)]);
  clearTimeout(limit);
  const exitCode = said ?? code;
  log(`[${label}] both done: exitCode=${exitCode}`);
  if (exitCode === 0) return 0;
  const failure = `[${label}] exited with code ${exitCode}`;
  throw said === undefined ? new EngineEnded(failure, wasToEnd(child)) : new Error(failure);
}

function readOutput(
  child: ChildProcess,
  { onStdout, onMessage, onStderr }: SpawnOptions,
  label: string,
  onDone: (exitCode?: number) => void,
): Promise<void> {
  return new Promise((resolve) => {
    if (!child.stdout || !child.stderr) return;
    readLines(
      child.stdout,
      (line) => {
        callBack(onStdout, line);
        const message = readReply(line);
        if (message?._done) onDone(message.exit_code);
        else if (message) callBack(onMessage, message);
      },
      () => {
        log(`[${label}] readline closed`);
        resolve();
      },
    );
    readLines(child.stderr, (line) => {
      log(`[${label}] stderr: ${line}`);
      callBack(onStderr, line);
    });
  });
}

function callBack<Value>(listener: ((value: Value) => void) | undefined, value: Value): void {
  try {
    listener?.(value);
  } catch {
    // A listener's fault is its own; the run goes on.
  }
}
