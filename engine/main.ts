import { readFileSync } from 'node:fs';
import { runDaemon } from './daemon.ts';
import { printMessage } from './messages.ts';
import { runCommand } from './runCommand.ts';

/** The engine program: carries out one command, or as a daemon one request after another. */
const [mode, option, value = ''] = process.argv.slice(2);

endWithApplication();
process.stdout.on('error', () => process.exit(1)); // Nobody listens any more.

if (mode === 'daemon') {
  runDaemon();
} else if (mode === 'convert' && (option === '--json' || option === '--json-file')) {
  const exitCode = await runCommand(readPayload(option, value), printMessage);
  process.stdout.write('', () => process.exit(exitCode));
} else {
  console.error('usage: moxtrel_tool convert --json <payload> | convert --json-file <path> | daemon');
  process.exitCode = 2;
}

function readPayload(option: string, value: string): unknown {
  try {
    return JSON.parse(option === '--json' ? value : readFileSync(value, 'utf8'));
  } catch (error) {
    console.error(`The payload cannot be read: ${(error as Error).name}`); // Its text may name customers.
    return null;
  }
}

/** The application may be killed; a watcher or a long command must not go on without it. */
function endWithApplication(): void {
  const application = Number(process.env['MOXTREL_PARENT_PID']);
  if (!application) return;
  const check = () => {
    if (process.ppid !== application || !runs(application)) process.exit(1);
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
