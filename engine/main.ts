import { existsSync, readFileSync } from 'node:fs';
import { setFlagsFromString } from 'node:v8';
import { CommandThread } from './CommandThread.ts';
import { runDaemon } from './daemon.ts';
import { endAtOnce, endProgram } from './endProgram.ts';
import { printMessage } from './messages.ts';

/** The engine program: carries out one command, or as a daemon one request after another. */
const [mode, option, value = ''] = process.argv.slice(2);

// Node.js can hang for good in its own exit: a compiler in the background asks for memory then, and waits for the
// thread that waits for its end. Threads started from here on do without; this one itself only passes messages on.
setFlagsFromString('--no-concurrent-recompilation');
endWithApplication();
process.stdout.on('error', endAtOnce); // Nobody listens any more.

if (mode === 'daemon') {
  runDaemon();
} else if (mode === 'convert' && (option === '--json' || option === '--json-file')) {
  const payload = readPayload(option, value);
  const thread = payload === undefined ? undefined : new CommandThread(codeOf(payload));
  const exitCode = (await thread?.run(payload, printMessage)) ?? 1;
  // The application counts the run by this message, however the process ends.
  printMessage({ _done: true, exit_code: exitCode });
  endProgram(exitCode, thread);
} else {
  console.error('usage: moxtrel_tool convert --json <payload> | convert --json-file <path> | daemon');
  process.exitCode = 2;
}

/** Nothing when it cannot be read, which is told. */
function readPayload(option: '--json' | '--json-file', value: string): unknown {
  try {
    return JSON.parse(option === '--json' ? value : readFileSync(value, 'utf8'));
  } catch (error) {
    // Only the kind of the error: its text may name customers.
    printMessage({ ok: false, error: `The payload cannot be read: ${(error as Error).name}` });
    return undefined;
  }
}

/** The build makes a bundle of each command alone: all together take longer to load than many a command to run. */
function codeOf(payload: unknown): string | undefined {
  const type = (payload as { type?: unknown } | null)?.type;
  const code = `${type}.command.js`;
  return /^\w+$/.test(String(type)) && existsSync(new URL(code, import.meta.url)) ? code : undefined;
}

/** The application may be killed; a watcher or a long command must not go on without it. */
function endWithApplication(): void {
  const application = Number(process.env['MOXTREL_PARENT_PID']);
  if (!application) return;
  const check = () => {
    if (process.ppid !== application || !runs(application)) endAtOnce();
  };
  setInterval(check, 1000).unref();
}

function runs(processId: number): boolean {
  try {
    return process.kill(processId, 0);
  } catch {
    return false;
  }
}
