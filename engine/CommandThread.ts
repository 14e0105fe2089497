import { Worker } from 'node:worker_threads';
import type { EnginePayload } from '../app/shared/engineCommands.ts';
import type { PdfFault } from '../app/shared/partFaults.ts';
import type { CommandReply } from './command.worker.ts';
import type { Send } from './messages.ts';
import type { Ending } from './runCommand.ts';

export const ALL_COMMANDS = new URL('./command.worker.js', import.meta.url);

/**
 * The thread in which commands run, one after another. Whatever a broken file does to it, the program itself goes on:
 * it answers, notices that the application has ended, and gives the next command a new thread.
 */
export class CommandThread {
  #thread: Worker | null = null;
  readonly #code: URL;

  /** `code`: the bundle of the program that carries out the wanted commands. */
  constructor(code = ALL_COMMANDS) {
    this.#code = code;
    this.#ready();
  }

  /** Answers the exit code. */
  run(payload: unknown, send: Send): Promise<number> {
    const thread = this.#ready();
    return new Promise((resolve) => {
      const onReply = (reply: CommandReply) => ('message' in reply ? send(reply.message) : finish(reply));
      const onFailure = (error: string) => {
        send({ ok: false, error });
        finish({ exitCode: 1, isSpent: true });
      };
      const onExit = () => onFailure('The command ended unexpectedly');
      const limit = longestTimeFor(payload as EnginePayload | null);
      const timer = limit && setTimeout(() => onFailure('ERR_PDF_TOO_COMPLEX' satisfies PdfFault), limit);
      const finish = ({ exitCode, isSpent }: Ending) => {
        clearTimeout(timer);
        thread.off('message', onReply);
        thread.off('exit', onExit);
        if (exitCode === 2) console.error(`not type '${(payload as EnginePayload | null)?.type}'`);
        if (isSpent) this.renew();
        resolve(exitCode);
      };
      thread.on('message', onReply);
      thread.on('exit', onExit);
      thread.postMessage(payload);
    });
  }

  async end(): Promise<void> {
    await this.#thread?.terminate();
  }

  /** Libraries give memory back only when their thread ends. */
  renew(): void {
    void this.#thread?.terminate();
    this.#thread = null;
    this.#ready();
  }

  /** A new one when the last has ended, even if it did so after its answer. */
  #ready(): Worker {
    if (this.#thread) return this.#thread;
    const thread = new Worker(this.#code);
    thread.on('error', (error) => console.error(`The command's thread failed: ${error.message}`));
    thread.once('exit', () => {
      if (this.#thread === thread) this.#thread = null;
    });
    this.#thread = thread;
    return thread;
  }
}

const MINUTE = 60_000;

/** In milliseconds. Without a limit where the command has one for each file, or goes on until it is ended. */
function longestTimeFor(payload: EnginePayload | null): number | undefined {
  switch (payload?.type) {
    case 'pdf_thumb':
      return 'jobs' in payload ? undefined : 2 * MINUTE;
    case 'pdf_to_svg':
      return 'hotfolder_dir' in payload ? undefined : 2 * MINUTE;
    case 'extract_pdf_dims':
      return 2 * MINUTE;
    case 'creating_nest_pdf':
    case 'creating_sheet_nest_pdf':
    case 'add_spot_color':
    case 'sticker_production_pdf':
      return 10 * MINUTE;
    default:
      return undefined;
  }
}
