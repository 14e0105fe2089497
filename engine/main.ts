import { existsSync, readFileSync } from 'node:fs';
import { setFlagsFromString } from 'node:v8';
import { ALL_COMMANDS, CommandThread } from './CommandThread.ts';
import { runDaemon } from './daemon.ts';
import { endAtOnce, endProgram } from './endProgram.ts';
import { printMessage } from './messages.ts';

/** The engine program: carries out one command, or as a daemon one request after another. */
const [mode, option, value = ''] = process.argv.slice(2);

// Node.js can hang for good in its own exit: a compiler in the background asks for memory then, and waits for the
// thread that waits for its end. Threads started from here on do without; this one does little itself.
setFlagsFromString('--no-concurrent-recompilation');
endWithApplication();
process.stdout.on('error', endAtOnce); // Nobody listens any more.

if (mode === 'daemon') {
  runDaemon();
} else if (mode === 'convert' && (option === '--json' || option === '--json-file')) {
  const payload = readPayload(option, value);
  if (payload === undefined) finish(1);
  else if (typeOf(payload) === 'intake_inspect') {
    // It only leads threads that read the file: one more would take longer to start than it has to do.
    const { runCommand }: typeof import('./runCommand.ts') = await import(codeOf(payload).href);
    finish((await runCommand(payload, printMessage)).exitCode);
  } else {
    const thread = new CommandThread(codeOf(payload));
    finish(await thread.run(payload, printMessage), thread);
  }
} else {
  console.error('usage: moxtrel_tool convert --json <payload> | convert --json-file <path> | daemon');
  process.exitCode = 2;
}

function finish(exitCode: number, thread?: CommandThread): void {
  // The application counts the run by this message, however the process ends.
  printMessage({ _done: true, exit_code: exitCode });
  endProgram(exitCode, thread);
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

function typeOf(payload: unknown): string {
  return String((payload as { type?: unknown } | null)?.type);
}

/** The build makes a bundle of each command alone: all together take longer to load than many a command to run. */
function codeOf(payload: unknown): URL {
  const type = typeOf(payload);
  const code = new URL(`${type}.command.js`, import.meta.url);
  return /^\w+$/.test(type) && existsSync(code) ? code : ALL_COMMANDS;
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
