/*
 * Answers requests that arrive as lines of JSON. Lines are parsed as they come, but their answers
 * wait in one queue, and the end of input joins the same queue, so what was asked before is
 * answered first. One command thread is kept from request to request. Messages for a request carry
 * its `req_id`, and `_done` with an exit code closes it.
 */
import { readLines } from '../app/shared/lines.ts';
import { SerialQueue } from '../app/shared/serial.ts';
import { CommandThread } from './CommandThread.ts';
import { endProgram } from './endProgram.ts';
import { printMessage, type Send } from './messages.ts';

const MEMORY_TO_RENEW_AT = 700 * 1024 * 1024;

interface Request {
  req_id: string;
  cmd?: unknown;
  args?: unknown;
}

/** Reads one request a line from standard input and carries them out one after another. */
export function runDaemon(): void {
  const queue = new SerialQueue();
  const thread = new CommandThread();

  const answer = async ({ req_id, cmd, args }: Request) => {
    const send: Send = (message) => printMessage({ ...message, req_id });
    if (cmd !== 'convert') {
      console.error(`not a command: '${cmd}'`);
      send({ _done: true, exit_code: 2 });
      return;
    }
    const exitCode = await thread.run(args, send);
    // Counts the memory of the whole process, threads included, and only once the run has its exit
    // code.
    if (process.memoryUsage.rss() > MEMORY_TO_RENEW_AT) thread.renew();
    send({ _done: true, exit_code: exitCode });
  };

  printMessage({ _daemon: 'ready' });
  readLines(
    process.stdin,
    (line) => {
      const request = parseRequest(line);
      if (request) void queue.run(() => answer(request));
    },
    () => void queue.run(() => endProgram(0, thread)),
  );
}

function parseRequest(line: string): Request | null {
  if (!line.trim()) return null;
  try {
    const request = JSON.parse(line) as Partial<Request> | null;
    // Only the id is checked; `cmd` and `args` stay unknown.
    if (typeof request?.req_id === 'string') return request as Request;
  } catch {
    // Told below, like a request without an id.
  }
  console.error('A line was no request and is left out');
  return null;
}
