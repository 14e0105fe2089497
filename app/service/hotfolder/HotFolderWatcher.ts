import type { ChildProcess } from 'node:child_process';
import { join } from 'node:path';
import type { HostWindow } from '../../host/index.ts';
import type { PushChannels, WatcherOutcome } from '../../shared/channels/index.ts';
import type { WatcherEvent } from '../../shared/engineCommands.ts';
import { messageOf } from '../../shared/errors.ts';
import type { WatcherJobEvent } from '../../shared/jobs.ts';
import type { Trouble } from '../../shared/troubles.ts';
import type { Service } from '../base/Service.ts';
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
  /** Goes on with parts of which an earlier process may not have told, and with those that were never finished. */
  finishEarlier(): Promise<void>;
}

/** A watcher that keeps ending is started again after ever longer pauses. */
const FIRST_PAUSE_MS = 1000;
const LONGEST_PAUSE_MS = 60_000;

/**
 * The engine process that watches one hot folder, for as long as the folder is to be watched: one that ends unasked is
 * started again. Each line it prints is dealt with before the next one, and none waits for anything: a summary must
 * find every job before it registered.
 */
export class HotFolderWatcher {
  /** The folder to watch; null when none is. */
  #folder: string | null = null;
  /** The folder that was watched last, where files may still wait. */
  #leftFolder: string | null = null;
  #process: ChildProcess | null = null;
  /** The process was asked to end, so that another one can take its place. */
  #isEnding = false;
  #pauseMs = FIRST_PAUSE_MS;
  #nextStart: NodeJS.Timeout | undefined;
  #trouble: Trouble | null = null;
  #window: HostWindow | null = null;
  readonly #burst = new Burst();
  readonly #counts = { received: 0, processed: 0, errors: 0 };

  constructor(
    private readonly kind: WatcherKind,
    private readonly duties: WatcherDuties,
    private readonly service: Pick<Service, 'mediator' | 'logger'>,
  ) {}

  /** Another folder than before takes its place. */
  async start(window: HostWindow | null, hotFolderPath: string): Promise<WatcherOutcome> {
    if (!hotFolderPath) {
      this.#log('error', 'Hot folder path is required');
      return { success: false, error: 'Hot folder path is required' };
    }
    this.#window = window;
    if (this.#process && this.#folder === hotFolderPath) {
      this.#log('log', 'Already running');
      return { success: false, error: 'Already running' };
    }
    // Not one that was named in between and never watched.
    if (this.#folder !== hotFolderPath) this.#leftFolder ??= this.#folder;
    if (this.#leftFolder === hotFolderPath) this.#leftFolder = null;
    this.#folder = hotFolderPath;
    this.#pauseMs = FIRST_PAUSE_MS;
    if (!this.#process) return this.#run(hotFolderPath);
    this.#end(this.#process); // Two of them would be in each other's way: the next one starts when this one has ended.
    return { success: true };
  }

  stop(): WatcherOutcome {
    this.tell(null);
    if (this.#folder === null) return { success: false, error: 'Not running' };
    this.#log('log', 'Stopping watcher');
    this.#folder = this.#leftFolder = null;
    clearTimeout(this.#nextStart);
    if (this.#process) this.#end(this.#process);
    return { success: true };
  }

  /** To be called before the first start. */
  async finishEarlier(): Promise<void> {
    try {
      await this.duties.finishEarlier();
    } catch (error) {
      this.#log('error', `Earlier parts stay unfinished: ${messageOf(error)}`);
    }
  }

  #push<Area extends 'event' | 'error' | 'stopped'>(
    area: Area,
    payload: PushChannels[`${WatcherKind['channels']}:${Area}`],
  ): void {
    if (this.#window?.destroyed === false) this.#window.page.send(`${this.kind.channels}:${area}`, payload);
  }

  async #run(folder: string): Promise<WatcherOutcome> {
    clearTimeout(this.#nextStart);
    const { label, workFolder, allowedExts } = this.kind;
    const { child, promise } = spawnPython({
      payload: {
        type: 'watch_hotfolder',
        hotfolder_path: folder,
        ...(this.#leftFolder && { left_path: this.#leftFolder }),
        work_path: workFolderPath(workFolder),
        allowed_exts: [...allowedExts],
      },
      label,
      onStdout: (line) => this.#onLine(line),
    });
    this.#process = child;
    const startedAt = performance.now();
    child.once('error', () => this.#push('error', { error: 'Process error' }));
    child.once('close', (code) => {
      this.#log('log', `The watcher ended with code ${code}`);
      this.#push('stopped', { code });
      if (performance.now() - startedAt > LONGEST_PAUSE_MS) this.#pauseMs = FIRST_PAUSE_MS;
      this.#onEnd(child);
    });
    const failure = promise.then(() => 'The watcher ended at once', messageOf);
    if (child.pid) return { success: true }; // From now on its events tell what becomes of it.

    const error = await failure;
    this.#log('error', `The watcher could not be started: ${error}`);
    this.#onEnd(child);
    return { success: false, error };
  }

  #end(child: ChildProcess): void {
    this.#isEnding = true;
    endProcessTree(child);
  }

  #onEnd(child: ChildProcess): void {
    if (this.#process !== child) return;
    this.#process = null;
    const wasAsked = this.#isEnding;
    this.#isEnding = false;
    const folder = this.#folder;
    if (folder === null) return;
    if (child.pid) void this.finishEarlier();
    if (wasAsked) {
      void this.#run(folder);
      return;
    }
    // One that is back within a second is not worth a word.
    if (this.#pauseMs > FIRST_PAUSE_MS || !child.pid) this.tell({ kind: 'watcherStopped' });
    this.#nextStart = setTimeout(() => void this.#run(folder), this.#pauseMs);
    this.#pauseMs = Math.min(2 * this.#pauseMs, LONGEST_PAUSE_MS);
  }

  /** Null when nothing is wrong any more. */
  tell(trouble: Trouble | null): void {
    if (trouble?.kind === this.#trouble?.kind && trouble?.folder === this.#trouble?.folder) return;
    this.#trouble = trouble;
    this.service.mediator.notification('TroubleChanged', { spot: this.kind.setting, trouble });
  }

  #onLine(line: string): void {
    let event: WatcherEvent;
    try {
      event = JSON.parse(line);
    } catch {
      // Lines in square brackets are the watcher's own notes.
      if (line.startsWith('[DIAG]')) this.service.logger.log(`[${this.kind.label}:PY] ${line}`);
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
        this.#onUselessFile(event.payload.file);
        break;
      default:
        this.#burst.onJob();
        this.#counts.processed += 1;
        this.duties.onJob(event);
        this.#push('event', event);
    }
  }

  /** The window names such files until its user has read of them: nobody would look for them where they are now. */
  #onUselessFile(file: string): void {
    this.#log('warn', `A file of another type was put aside: ${file}`);
    const folder = join(workFolderPath(this.kind.workFolder), 'bins');
    const trouble = { kind: 'filesAside', folder, files: [file] } as const;
    void this.service.mediator.request('KeepUntilRead', { spot: `${this.kind.setting}-aside`, trouble });
  }

  #onLostFile(file: string): void {
    this.#counts.errors += 1;
    this.#log('warn', `A file could not be taken in: ${file}`);
    if (this.kind.tellsOfLostFiles) this.#push('error', { error: 'File processing failed', file });
  }

  #onSummary({ payload: { summary }, totals }: Summary): void {
    const { inbox_files: waiting, files_seen, files_enqueued, errors, moved_to_bins, folder_error } = summary;
    this.#leftFolder = null; // Its files have been seen.
    this.tell(folder_error ? this.#folderTrouble(folder_error) : null);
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

  #folderTrouble(error: string): Trouble {
    if (error === 'ENOSPC') return { kind: 'diskFull' };
    const isRefused = error === 'EACCES' || error === 'EPERM';
    return { kind: isRefused ? 'folderRefused' : 'folderMissing', ...(this.#folder && { folder: this.#folder }) };
  }

  #log(level: 'log' | 'warn' | 'error', message: string): void {
    this.service.logger[level](`[${this.kind.label}] ${message}`);
  }
}
