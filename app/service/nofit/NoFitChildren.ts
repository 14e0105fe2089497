import { type ChildProcess, fork } from 'node:child_process';
import { workerScript } from '../../node/runtime.ts';

/**
 * The no-fit child processes of one batch thread. A process takes a batch at a time, and stays for the next: starting
 * one takes longer than most batches.
 */
export class NoFitChildren {
  readonly #idle: ChildProcess[] = [];
  readonly #all = new Set<ChildProcess>();

  /** Fails when the process crashes, hangs past its time, or ends with another exit code than 0. */
  async run(inputFile: string, outputFile: string, timeLimitMs: number): Promise<void> {
    const kept = this.#idle.pop();
    const child = kept ?? this.#start(inputFile, outputFile);
    const done = outcome(child, timeLimitMs);
    if (kept) kept.send([inputFile, outputFile], () => undefined); // A lost process ends, which `outcome` reports.
    await done;
    if (child.connected) this.#idle.push(child);
  }

  /** Resolves when all have ended: the system keeps a dead process until somebody has asked how it ended. */
  async stop(): Promise<void> {
    const ended = [...this.#all].map((child) => new Promise((resolve) => child.once('exit', resolve)));
    for (const child of this.#all) child.kill('SIGKILL');
    await Promise.all(ended);
  }

  #start(inputFile: string, outputFile: string): ChildProcess {
    const child = fork(workerScript('NFPChildProcess.child'), [inputFile, outputFile], {
      execArgv: [],
      stdio: ['ignore', 'pipe', 'pipe', 'ipc'],
    });
    this.#all.add(child);
    child.stdout?.setEncoding('utf8').on('data', (text: string) => {
      if (/Completed|[Ee]rror/.test(text)) console.log(text.trimEnd());
    });
    child.stderr?.setEncoding('utf8').on('data', (text: string) => console.error(text.trimEnd()));
    const forget = () => {
      this.#all.delete(child);
      const at = this.#idle.indexOf(child);
      if (at >= 0) this.#idle.splice(at, 1);
    };
    child.on('exit', forget);
    child.on('error', forget);
    return child;
  }
}

function outcome(child: ChildProcess, timeLimitMs: number): Promise<void> {
  return new Promise((resolve, reject) => {
    const timer = setTimeout(() => {
      console.error(`[NFPWorker] Child process timeout after ${timeLimitMs}ms`);
      child.kill('SIGKILL');
    }, timeLimitMs);
    const settle = (settled: () => void) => {
      clearTimeout(timer);
      child.off('message', onMessage).off('exit', onExit).off('error', onError);
      settled();
    };
    const onMessage = () => settle(resolve);
    const onError = (error: Error) => settle(() => reject(error));
    const onExit = (code: number | null, signal: string | null) =>
      settle(() =>
        code === 0 ? resolve() : reject(new Error(`Child process ended with ${signal ?? `code ${code}`}`)),
      );
    child.on('message', onMessage).on('exit', onExit).on('error', onError);
  });
}
