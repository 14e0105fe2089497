import { type ChildProcess, execFile, spawn } from 'node:child_process';
import { accessSync, constants } from 'node:fs';
import { homedir } from 'node:os';
import { delimiter, join } from 'node:path';

export interface Finished {
  readonly exitCode: number | null;
  readonly output: string;
  readonly errors: string;
}

export interface RunOptions {
  /** Without a limit the program may wait for its user as long as it likes. */
  readonly limitMs?: number;
  /** Windows only: the arguments already are what the command line shall say. */
  readonly verbatim?: boolean;
  /** Windows only: no console window appears. It also hides the program's first own window. */
  readonly withoutConsole?: boolean;
  readonly environment?: Readonly<Record<string, string>>;
}

const STARTED_AFTER_MS = 2_000;

/** Runs programs of the system. Arguments reach them as they are: no shell ever reads them. */
export class Programs {
  readonly #running = new Set<ChildProcess>();

  /** Fails only when the program can't be started. */
  run(program: string, args: readonly string[], options: RunOptions = {}): Promise<Finished> {
    return new Promise((resolve, reject) => {
      const child = execFile(
        program,
        args,
        {
          cwd: homedir(),
          env: { ...process.env, ...options.environment },
          timeout: options.limitMs ?? 0,
          killSignal: 'SIGKILL',
          maxBuffer: 16 * 1024 * 1024,
          windowsVerbatimArguments: options.verbatim ?? false,
          windowsHide: options.withoutConsole ?? false,
        },
        (error, output, errors) => {
          this.#running.delete(child);
          if (child.pid === undefined) reject(error);
          else resolve({ exitCode: child.exitCode, output, errors });
        },
      );
      this.#running.add(child);
      // PowerShell reads its input to the end before it ends itself.
      child.stdin?.end();
    });
  }

  /**
   * Starts a program that the user then works with: it lives on when the application quits. Resolves as soon as it
   * has done its work or has run long enough to count as started; answers its exit code, if there is one by then.
   */
  launch(program: string, args: readonly string[], { verbatim = false }: RunOptions = {}): Promise<number | null> {
    return new Promise((resolve, reject) => {
      const options = { cwd: homedir(), detached: true, windowsVerbatimArguments: verbatim };
      const child = spawn(program, args, { ...options, stdio: 'ignore' });
      child.on('error', reject);
      child.on('exit', resolve);
      child.unref();
      setTimeout(resolve, STARTED_AFTER_MS, null).unref();
    });
  }

  endAll(): void {
    for (const child of this.#running) child.kill('SIGKILL');
  }
}

/** Whether the system would find this program. */
export function isInstalled(program: string): boolean {
  return (process.env['PATH'] ?? '').split(delimiter).some((folder) => {
    try {
      accessSync(join(folder, program), constants.X_OK);
      return true;
    } catch {
      return false;
    }
  });
}
