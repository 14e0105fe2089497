import { execFile } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { readFile, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { promisify } from 'node:util';
import { Programs } from '../../desktop/Programs.ts';
import { runPowerShell } from '../../desktop/powerShell.ts';

/** A browser whose application was killed puts its things away and ends; it gets this long. */
const PATIENCE_MS = 3000;
/** The first question to Windows about its processes takes seconds. */
const ANSWER_MS = 15_000;

export function noteBrowser(profileDir: string, pid: number): Promise<void> {
  return writeFile(noteOf(profileDir), String(pid));
}

/** Ends the browser that an earlier run of this profile has left, and never another process. */
export async function endLeftoverBrowser(profileDir: string, patienceMs = PATIENCE_MS): Promise<void> {
  const pid = Number(await readFile(noteOf(profileDir), 'utf8').catch(() => ''));
  if (!pid) return;
  for (let waited = 0; isRunning(pid); waited += 50) {
    // By now the system may have given the number to another program.
    if (waited === 0 && !(await commandLine(pid)).includes(profileDir)) break;
    if (waited >= patienceMs) process.kill(pid, 'SIGKILL');
    await pause(50);
  }
  await rm(noteOf(profileDir), { force: true });
}

function noteOf(profileDir: string): string {
  return join(profileDir, 'browser-process');
}

function isRunning(pid: number): boolean {
  try {
    process.kill(pid, 0);
    return !(process.platform === 'linux' && / Z /.test(readFileSync(`/proc/${pid}/stat`, 'utf8')));
  } catch {
    return false;
  }
}

async function commandLine(pid: number): Promise<string> {
  const run = promisify(execFile);
  try {
    if (process.platform === 'linux') return readFileSync(`/proc/${pid}/cmdline`, 'utf8');
    if (process.platform === 'darwin') return (await run('ps', ['-o', 'command=', '-p', String(pid)])).stdout;
    const question = "Answer (Get-CimInstance Win32_Process -Filter ('ProcessId=' + $request.pid)).CommandLine";
    return await runPowerShell(new Programs(), question, { pid }, ANSWER_MS);
  } catch {
    return ''; // It has ended meanwhile, or is not ours to look at.
  }
}
