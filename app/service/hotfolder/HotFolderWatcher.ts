import type { ChildProcess } from 'node:child_process';
import type { HostWindow } from '../../host/index.ts';
import type { PushChannels, WatcherOutcome } from '../../shared/channels.ts';
import type { WatcherEvent } from '../../shared/engineCommands.ts';
import { messageOf } from '../../shared/errors.ts';
import type { WatcherJobEvent } from '../../shared/jobs.ts';
import type { ServiceConsole } from '../base/Service.ts';
import { endProcessTree } from '../engine/engineProcesses.ts';
import { spawnPython } from '../engine/spawnPython.ts';
import { workFolderPath } from '../settings/workFolders.ts';
import { Burst, type BurstEnd } from './Burst.ts';
import type { WatcherKind } from './watcherKinds.ts';

type Summary = Extract<WatcherEvent, { event: 'summary' }>;

/** What happens with the files that a watcher takes in. */
export interface WatcherDuties {
  /** A file has become a job folder. */
  onJob(event: WatcherJobEvent): void;
  /** The files that came in together have all become jobs, or the rest of them makes no progress. */
  onBurstEnd(reason: BurstEnd): void;
}

/**
 * The engine process that watches one hot folder. Each line it prints is dealt with before the next one, and none
 * waits for anything: a summary must find every job before it registered.
 */
export class HotFolderWatcher {
  #process: ChildProcess | null = null;
  #window: HostWindow | null = null;
  readonly #burst = new Burst();
  readonly #counts = { received: 0, processed: 0, errors: 0 };

  constructor(
    private readonly kind: WatcherKind,
    private readonly duties: WatcherDuties,
    private readonly logger: ServiceConsole,
  ) {}

  /** A watcher that runs already keeps its folder. */
  async start(window: HostWindow | null, hotFolderPath: string): Promise<WatcherOutcome> {
    if (this.#process) {
      this.#log('log', 'Already running');
      return { success: false, error: 'Already running' };
    }
    if (!hotFolderPath) {
      this.#log('error', 'Hot folder path is required');
      return { success: false, error: 'Hot folder path is required' };
    }

    this.#window = window;
    const { label, workFolder, allowedExts } = this.kind;
    const { child, promise } = spawnPython({
      payload: {
        type: 'watch_hotfolder',
        hotfolder_path: hotFolderPath,
        work_path: workFolderPath(workFolder),
        allowed_exts: [...allowedExts],
      },
      label,
      onStdout: (line) => this.#onLine(line),
    });
    this.#process = child;
    this.#follow(child);
    const failure = promise.then(() => 'The watcher ended at once', messageOf);
    if (child.pid) return { success: true }; // From now on its events tell what becomes of it.

    this.#forget(child);
    const error = await failure;
    this.#log('error', `The watcher could not be started: ${error}`);
    return { success: false, error };
  }

  stop(): WatcherOutcome {
    if (!this.#process) return { success: false, error: 'Not running' };
    this.#log('log', 'Stopping watcher');
    endProcessTree(this.#process);
    this.#process = null;
    return { success: true };
  }

  #push<Area extends 'event' | 'error' | 'stopped'>(
    area: Area,
    payload: PushChannels[`${WatcherKind['channels']}:${Area}`],
  ): void {
    if (this.#window?.destroyed === false) this.#window.page.send(`${this.kind.channels}:${area}`, payload);
  }

  #follow(child: ChildProcess): void {
    child.once('error', () => {
      this.#forget(child);
      this.#push('error', { error: 'Process error' });
    });
    child.once('close', (code) => {
      this.#log('log', `The watcher ended with code ${code}`);
      this.#forget(child);
      this.#push('stopped', { code });
    });
  }

  /** The end of a stopped watcher says nothing about the one that was started after it. */
  #forget(child: ChildProcess): void {
    if (this.#process === child) this.#process = null;
  }

  #onLine(line: string): void {
    let event: WatcherEvent;
    try {
      event = JSON.parse(line);
    } catch {
      // Lines in square brackets are the watcher's own notes.
      if (line.startsWith('[DIAG]')) this.logger.log(`[${this.kind.label}:PY] ${line}`);
      else if (!line.startsWith('[')) this.#log('warn', `Non-JSON stdout: ${line}`);
      return;
    }
    this.#counts.received += 1;
    try {
      this.#onEvent(event);
    } catch (error) {
      this.#counts.errors += 1;
      this.#log('error', `The event "${event?.event}" was not handled: ${messageOf(error)}`);
    }
  }

  #onEvent(event: WatcherEvent): void {
    switch (event.event) {
      case 'summary':
        this.#onSummary(event);
        break;
      case 'retry_exhausted':
        this.#onLostFile(event.payload.file);
        break;
      case 'unsupported_type':
        this.#log('warn', `A file of another type was put aside: ${event.payload.file}`);
        break;
      default:
        this.#burst.onJob();
        this.#counts.processed += 1;
        this.duties.onJob(event);
        this.#push('event', event);
    }
  }

  #onLostFile(file: string): void {
    this.#counts.errors += 1;
    this.#log('warn', `A file could not be taken in: ${file}`);
    if (this.kind.tellsOfLostFiles) this.#push('error', { error: 'File processing failed', file });
  }

  #onSummary({ payload: { summary }, totals }: Summary): void {
    const { inbox_files: waiting, files_seen, files_enqueued, errors, moved_to_bins } = summary;
    const burstEnd = this.#burst.onSummary(waiting, totals.files_enqueued);
    if (errors > 0 || waiting > 0) {
      this.#log(
        'log',
        `seen ${files_seen}, enqueued ${files_enqueued}, waiting ${waiting}, errors ${errors}, put aside ${moved_to_bins}; ` +
          `handled ${this.#counts.processed} of ${this.#counts.received} events, errors ${this.#counts.errors}`,
      );
    }
    if (!burstEnd) return;
    this.#log('log', `Preparing parts (${burstEnd}): ${totals.files_enqueued} taken in, ${waiting} waiting`);
    this.duties.onBurstEnd(burstEnd);
  }

  #log(level: 'log' | 'warn' | 'error', message: string): void {
    this.logger[level](`[${this.kind.label}] ${message}`);
  }
}
