import { Worker } from 'node:worker_threads';
import type { EngineMessage } from '../app/shared/engineCommands.ts';
import { readLines } from '../app/shared/lines.ts';
import { SerialQueue } from '../app/shared/serial.ts';
import type { CommandReply } from './command.worker.ts';
import { printMessage, type Send } from './messages.ts';

/** Libraries give memory back only when their thread ends. */
const MEMORY_TO_RENEW_AT = 700 * 1024 * 1024;

interface Request {
  req_id: string;
  cmd?: unknown;
  args?: unknown;
}

/** Reads one request a line from standard input and carries them out one after another. */
export function runDaemon(): void {
  const queue = new SerialQueue();
  let thread: Worker | null = null;

  /** The thread for the next command: a new one when the last has ended, even if it did so after its answer. */
  const readyThread = (): Worker => {
    if (thread) return thread;
    const started = startThread();
    started.once('exit', () => {
      if (thread === started) thread = null;
    });
    thread = started;
    return started;
  };

  const answer = async ({ req_id, cmd, args }: Request) => {
    const send: Send = (message) => printMessage({ ...message, req_id });
    if (cmd !== 'convert') {
      console.error(`not a command: '${cmd}'`);
      send({ _done: true, exit_code: 2 });
      return;
    }
    const exitCode = await runInThread(readyThread(), args, send);
    // A failure may have left a library in disorder: the next request gets a fresh thread.
    if (exitCode === 1 || process.memoryUsage.rss() > MEMORY_TO_RENEW_AT) {
      void thread?.terminate();
      thread = null;
      readyThread();
    }
    send({ _done: true, exit_code: exitCode });
  };

  readyThread();
  printMessage({ _daemon: 'ready' });
  readLines(
    process.stdin,
    (line) => {
      const request = parseRequest(line);
      if (request) void queue.run(() => answer(request));
    },
    () => void queue.run(() => process.stdout.write('', () => process.exit(0))),
  );
}

function parseRequest(line: string): Request | null {
  if (!line.trim()) return null;
  try {
    const request = JSON.parse(line) as Partial<Request> | null;
    if (typeof request?.req_id === 'string') return request as Request;
  } catch {
    // Told below, like a request without an id.
  }
  console.error('A line was no request and is left out');
  return null;
}

function startThread(): Worker {
  const thread = new Worker(new URL('./command.worker.js', import.meta.url));
  thread.on('error', (error) => console.error(`The command's thread failed: ${error.message}`));
  return thread;
}

function runInThread(thread: Worker, payload: unknown, send: (message: EngineMessage) => void): Promise<number> {
  return new Promise((resolve) => {
    const onReply = (reply: CommandReply) => ('exitCode' in reply ? finish(reply.exitCode) : send(reply.message));
    const onExit = () => {
      send({ ok: false, error: 'The command ended unexpectedly' });
      finish(1);
    };
    const finish = (exitCode: number) => {
      thread.off('message', onReply);
      thread.off('exit', onExit);
      resolve(exitCode);
    };
    thread.on('message', onReply);
    thread.on('exit', onExit);
    thread.postMessage(payload);
  });
}
