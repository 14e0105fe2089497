import { readFileSync } from 'node:fs';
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
  const thread = new CommandThread();
  const exitCode = await convert(thread, option, value);
  // The application counts the run by this message, however the process ends.
  printMessage({ _done: true, exit_code: exitCode });
  endProgram(exitCode, thread);
} else {
  console.error('usage: moxtrel_tool convert --json <payload> | convert --json-file <path> | daemon');
  process.exitCode = 2;
}

async function convert(thread: CommandThread, option: '--json' | '--json-file', value: string): Promise<number> {
  let payload: unknown;
  try {
    payload = JSON.parse(option === '--json' ? value : readFileSync(value, 'utf8'));
  } catch (error) {
    // Only the kind of the error: its text may name customers.
    printMessage({ ok: false, error: `The payload cannot be read: ${(error as Error).name}` });
    return 1;
  }
  return thread.run(payload, printMessage);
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
