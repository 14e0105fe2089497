import { type ChildProcess, spawn } from 'node:child_process';
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { programOfWindows } from '../../node/paths.ts';
import { runtime } from '../../node/runtime.ts';
import { startTimes } from './startTimes.ts';

/**
 * The processes of the engine program. Each is noted in the user data folder, so that those of a run that was
 * killed are found at the next start and no other program's process is ever touched.
 */

/** Two measurements of one process's start lie closer together than this; a reused process id is much later. */
const SAME_START_MS = 3000;

const FORCED_KILL_AFTER_MS = 5000;

const running = new Set<number>();

/** Processes whose end the application wanted. */
const unwanted = new WeakSet<ChildProcess>();

/** The engine program of the installed application. */
export function engineProgram(): string {
  return join(runtime().resourcesDir, 'python', 'moxtrel_tool.exe');
}

/** One file for each process, named by its id and holding its start time; beside them the payload folders. */
function notesFolder(): string {
  return join(runtime().userDataDir, 'engine-processes');
}

export function startEngineProcess(
  program: string,
  args: readonly string[],
  { workingFolder, input }: { workingFolder: string; input: 'pipe' | 'ignore' },
): ChildProcess {
  const child = spawn(program, args, {
    cwd: workingFolder,
    stdio: [input, 'pipe', 'pipe'],
    windowsHide: true,
    // A process group of its own: a signal to the group reaches whatever the engine starts.
    detached: process.platform !== 'win32',
    env: {
      ...process.env,
      MOXTREL_PARENT_PID: String(process.pid),
      // An engine written in Python needs these to write UTF-8 and to send every line at once.
      PYTHONUNBUFFERED: '1',
      PYTHONUTF8: '1',
      PYTHONIOENCODING: 'utf-8',
    },
  });
  const { pid } = child;
  if (pid) {
    const note = join(notesFolder(), String(pid));
    running.add(pid);
    try {
      mkdirSync(notesFolder(), { recursive: true });
      writeFileSync(note, String(Date.now()));
    } catch {
      // On a full disk the process still runs, and this run still ends it.
    }
    child.once('exit', () => {
      running.delete(pid);
      remove(note);
    });
  }
  return child;
}

/** Ends a process that `startEngineProcess` made, and every process that it started. */
export function killProcessTree(pid: number, signal: 'SIGTERM' | 'SIGKILL' = 'SIGKILL'): void {
  if (process.platform === 'win32') endTreeOnWindows(pid);
  else kill(-pid, signal);
}

/** Once a process has ended, its number soon belongs to another program; what it started has ended with it. */
function endTreeOnWindows(pid: number): void {
  if (!running.has(pid)) return;
  // Some shops forbid their users this program: then at least the process itself ends.
  taskkill(['/PID', String(pid)], () => running.has(pid) && kill(pid, 'SIGKILL'));
}

function taskkill(which: readonly string[], onFailure: () => unknown = () => {}): void {
  const options = { stdio: 'ignore', windowsHide: true } as const;
  try {
    spawn(programOfWindows('System32/taskkill.exe'), ['/F', '/T', ...which], options)
      .on('error', onFailure)
      .on('exit', (code) => code === 0 || onFailure());
  } catch {
    onFailure();
  }
}

function kill(pid: number, signal: 'SIGTERM' | 'SIGKILL'): void {
  try {
    process.kill(pid, signal);
  } catch {
    // It has already ended.
  }
}

/** Ends a process at once, and every process that it started. */
export function killProcess(child: ChildProcess): void {
  unwanted.add(child);
  if (child.pid) killProcessTree(child.pid);
}

/** The application has asked for the end of this process; else it ended by itself, or somebody else ended it. */
export function wasToEnd(child: ChildProcess): boolean {
  return unwanted.has(child);
}

export function hasEnded(child: ChildProcess): boolean {
  return child.exitCode !== null || child.signalCode !== null;
}

/** Asks a process and all that it started to end, and makes them end when they take too long. */
export function endProcessTree(child: ChildProcess): void {
  const { pid } = child;
  unwanted.add(child);
  if (!pid || hasEnded(child)) return;
  const force = () => killProcessTree(pid);
  const limit = setTimeout(force, FORCED_KILL_AFTER_MS);
  child.once('exit', () => {
    clearTimeout(limit);
    force(); // Whatever it started may still be there.
  });
  killProcessTree(pid, 'SIGTERM');
}

/** Ends every engine process of this user data folder, those of an earlier run that was killed included. */
export function killEngineProcesses(): void {
  for (const pid of running) killProcessTree(pid);
  const earlier = earlierProcesses();
  if (process.platform === 'win32') endOnWindows(earlier);
  else endSinceStart(earlier);
  remove(notesFolder());
}

/** By now another program may have such a number: there the name tells them apart, and nothing else is as quick to ask. */
function endOnWindows(earlier: ReadonlyMap<number, number>): void {
  const name = `IMAGENAME eq ${basename(engineProgram())}`;
  for (const pid of earlier.keys()) taskkill(['/FI', `PID eq ${pid}`, '/FI', name]);
}

function endSinceStart(earlier: ReadonlyMap<number, number>): void {
  const starts = earlier.size ? startTimes([...earlier.keys()]) : new Map<number, number>();
  for (const [pid, noted] of earlier) {
    const start = starts.get(pid);
    if (start !== undefined && Math.abs(start - noted) < SAME_START_MS) killProcessTree(pid);
  }
}

/** Keeps a payload where only this user can read it; the folder is gone after the run, or at the next start. */
export function writePayloadFile(json: string): { path: string; remove(): void } {
  mkdirSync(notesFolder(), { recursive: true });
  const folder = mkdtempSync(join(notesFolder(), 'payload-'));
  const path = join(folder, 'payload.json');
  writeFileSync(path, json, { mode: 0o600 });
  return { path, remove: () => remove(folder) };
}

function remove(path: string): void {
  try {
    rmSync(path, { recursive: true, force: true });
  } catch {
    // Another program holds it open; the next start removes it.
  }
}

function earlierProcesses(): Map<number, number> {
  const noted = new Map<number, number>();
  try {
    for (const name of readdirSync(notesFolder())) {
      const pid = Number(name);
      if (pid && !running.has(pid)) noted.set(pid, Number(readFileSync(join(notesFolder(), name), 'utf8')));
    }
  } catch {
    // No engine ran yet.
  }
  return noted;
}
