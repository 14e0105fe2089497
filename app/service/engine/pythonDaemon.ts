import type { ChildProcess } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { existsSync, statSync } from 'node:fs';
import { dirname } from 'node:path';
import { runtime } from '../../node/runtime.ts';
import { type EngineMessage, type EnginePayload, readReply } from '../../shared/engineCommands.ts';
import { messageOf } from '../../shared/errors.ts';
import { readLines } from '../../shared/lines.ts';
import { debugLog } from './debugLog.ts';
import { EngineEnded } from './EngineEnded.ts';
import { endProcessTree, engineProgram, killProcessTree, startEngineProcess } from './engineProcesses.ts';

const START_LIMIT_MS = 30_000;
const RETRY_DELAY_MS = 2000;
const REQUEST_TIMEOUT_MS = 600_000;
const QUEUE_TIMEOUT_MS = 1_800_000;

export interface DaemonRequest {
  payload: EnginePayload;
  onMessage?: (message: EngineMessage) => void;
  /** Gets the messages that come after the request has expired. */
  onLateMessage?: (message: EngineMessage) => void;
  /** Run limit in milliseconds, counted from the request's turn; 0: none. */
  timeout?: number;
  /** Longest wait for its turn; 0: none. */
  queueTimeout?: number;
}

/** A request passed a limit. The daemon still carries it out and keeps the requests behind it waiting. */
export class RequestExpired extends Error {
  constructor(
    reason: string,
    /** The exit code when the daemon is through with it; null when it never will be. */
    readonly lateDone: Promise<number | null>,
  ) {
    super(`[Daemon] ${reason}`);
  }
}

interface PendingRequest {
  resolve: (exitCode: 0) => void;
  reject: (error: Error) => void;
  onMessage?: ((message: EngineMessage) => void) | undefined;
  onLateMessage?: ((message: EngineMessage) => void) | undefined;
  timeout: number;
  started: boolean;
  timer?: NodeJS.Timeout;
  waitTimer?: NodeJS.Timeout;
}

interface LateRequest {
  onLateMessage?: ((message: EngineMessage) => void) | undefined;
  settle: (exitCode: number | null) => void;
}

const log = debugLog('daemon-debug.log');

let _instance: PythonDaemon | null = null;

/**
 * Starts the engine's long-lived process. Commands run without it too, only slower: nothing is answered in a
 * development run and when the program is missing.
 */
export async function startDaemon(): Promise<PythonDaemon | null> {
  if (!runtime().isPackaged) return null;
  const exePath = engineProgram();
  const exists = existsSync(exePath);
  log('=== Daemon startup ===');
  log(`exePath: ${exePath}`);
  log(`exists: ${exists}`);
  log(`resourcesPath: ${runtime().resourcesDir}`);
  log(`platform: ${process.platform}, arch: ${process.arch}`);
  if (!exists) {
    log(`FAIL: exe not found: ${exePath}`);
    return null;
  }
  try {
    return await startInstance(exePath);
  } catch (error) {
    log(`1st attempt failed: ${messageOf(error)}`);
  }
  await new Promise((resolve) => setTimeout(resolve, RETRY_DELAY_MS));
  log('Retrying daemon start (2nd attempt)...');
  try {
    const daemon = await startInstance(exePath);
    log('2nd attempt succeeded');
    return daemon;
  } catch (error) {
    log(`2nd attempt FAIL: ${messageOf(error)}`);
    throw error;
  }
}

async function startInstance(exePath: string): Promise<PythonDaemon> {
  const daemon = new PythonDaemon(exePath);
  _instance = daemon;
  try {
    await daemon.start();
    return daemon;
  } catch (error) {
    _instance = null;
    throw error;
  }
}

/** The daemon, which may still be starting or have ended: test `isReady`. */
export function getDaemon(): PythonDaemon | null {
  return _instance;
}

export function shutdownDaemon(): void {
  _instance?.shutdown();
  _instance = null;
}

/** The client of one engine process that carries out requests one after another in the order they were sent. */
export class PythonDaemon {
  private readonly _exePath: string;
  private _child: ChildProcess | null = null;
  /** Requests whose caller waits for an answer. */
  private readonly _pending = new Map<string, PendingRequest>();
  /** Every request the daemon has not finished, answered or not; it is busy with the first. */
  private _order: string[] = [];
  /** Requests that expired and that the daemon has not finished. */
  private readonly _late = new Map<string, LateRequest>();
  private _ready = false;
  private _starting: { resolve: () => void; reject: (error: Error) => void } | null = null;
  private _shuttingDown = false;

  constructor(exePath: string) {
    this._exePath = exePath;
  }

  get isReady(): boolean {
    return this._ready && this._child !== null && !this._shuttingDown;
  }

  async start(): Promise<void> {
    if (this._child) return;
    const workingFolder = dirname(this._exePath);
    log(`Starting: ${this._exePath} daemon`);
    log(`  cwd: ${workingFolder}`);
    log(`  ${describeFile(this._exePath)}`);
    const child = startEngineProcess(this._exePath, ['daemon'], { workingFolder, input: 'pipe' });
    this._child = child;
    log(`  spawned pid: ${child.pid}`);
    const limit = setTimeout(() => {
      log('start timeout (30s) — ready 시그널 미수신');
      endProcessTree(child);
      this._endStart(new Error('[Daemon] start timeout'));
    }, START_LIMIT_MS);
    try {
      await new Promise<void>((resolve, reject) => {
        this._starting = { resolve, reject };
        this._listen(child);
      });
    } finally {
      clearTimeout(limit);
    }
  }

  send({
    payload,
    onMessage,
    onLateMessage,
    timeout = REQUEST_TIMEOUT_MS,
    queueTimeout = QUEUE_TIMEOUT_MS,
  }: DaemonRequest): { promise: Promise<0>; reqId: string } {
    const input = this._child?.stdin;
    if (!this.isReady || !input) throw new Error('[Daemon] not ready');
    const reqId = randomUUID();
    const promise = new Promise<0>((resolve, reject) => {
      const request: PendingRequest = { resolve, reject, onMessage, onLateMessage, timeout, started: false };
      this._pending.set(reqId, request);
      this._order.push(reqId);
      if (this._order[0] !== reqId && queueTimeout > 0) {
        request.waitTimer = setTimeout(() => {
          const ahead = this._order.indexOf(reqId);
          this._expire(reqId, `queue timeout (${queueTimeout}ms, ${ahead} request(s) ahead)`);
        }, queueTimeout);
      }
    });
    // The daemon reads its input in order: what waits, waits there, and it never has to wait for this process.
    const line = `${JSON.stringify({ req_id: reqId, cmd: 'convert', args: payload })}\n`;
    try {
      input.write(line, (error) => error && this._withdraw(reqId, error));
    } catch (error) {
      this._withdraw(reqId, error as Error);
    }
    this._startHead();
    return { promise, reqId };
  }

  shutdown(): void {
    const child = this._child;
    if (!child) return;
    this._shuttingDown = true;
    child.stdin?.end();
    if (child.pid) killProcessTree(child.pid);
    this._child = null;
    this._ready = false;
  }

  private _listen(child: ChildProcess): void {
    child.once('error', (error) => {
      log(`SPAWN ERROR: ${error.message}`);
      this._child = null;
      this._endStart(error);
    });
    child.once('close', (code) => this._onProcessEnd(code));
    child.stdin?.on('error', () => undefined); // Each write tells its own failure.
    if (child.stdout) readLines(child.stdout, (line) => this._onLine(line));
    if (child.stderr) readLines(child.stderr, (line) => log(`stderr: ${line}`));
  }

  private _endStart(failure?: Error): void {
    const starting = this._starting;
    this._starting = null;
    if (failure) starting?.reject(failure);
    else starting?.resolve();
  }

  private _onLine(line: string): void {
    const message = readReply(line);
    if (!message) return;
    if (message._daemon === 'ready') {
      if (!this._starting) return; // It came after the limit; the process is being ended.
      this._ready = true;
      log('Python daemon is ready');
      this._endStart();
      return;
    }
    const reqId = message.req_id;
    if (!reqId) return;
    if (message._done) {
      this._finishRequest(reqId, message.exit_code);
      return;
    }
    const pending = this._pending.get(reqId);
    const listener = pending ? pending.onMessage : this._late.get(reqId)?.onLateMessage;
    try {
      listener?.(message);
    } catch {
      // A listener's fault is its own; the request goes on.
    }
  }

  /** The run limit counts from a request's turn, which begins when the daemon is through with all before it. */
  private _startHead(): void {
    const reqId = this._order[0];
    const request = reqId && this._pending.get(reqId);
    if (!request || request.started) return;
    request.started = true;
    clearTimeout(request.waitTimer);
    if (request.timeout > 0) {
      request.timer = setTimeout(() => this._expire(reqId, `request timeout (${request.timeout}ms)`), request.timeout);
    }
  }

  private _finishRequest(reqId: string, exitCode: number | undefined): void {
    const position = this._order.indexOf(reqId);
    // The daemon works in order: what stands before a finished request was skipped.
    for (const skipped of this._order.slice(0, Math.max(0, position))) {
      this._expire(skipped, 'request skipped by daemon');
      this._settleLate(skipped, null);
    }
    this._order.splice(0, position + 1);
    const request = this._take(reqId);
    if (!request) this._settleLate(reqId, exitCode ?? null);
    else if (exitCode === 0) request.resolve(0);
    else request.reject(new Error(`[Daemon] exit code ${exitCode}`));
    this._startHead();
  }

  private _expire(reqId: string, reason: string): void {
    const request = this._take(reqId);
    if (!request) return;
    const lateDone = new Promise<number | null>((settle) => {
      this._late.set(reqId, { onLateMessage: request.onLateMessage, settle });
    });
    log(`request ${reqId} ${reason}`);
    request.reject(new RequestExpired(reason, lateDone));
  }

  private _settleLate(reqId: string, exitCode: number | null): void {
    this._late.get(reqId)?.settle(exitCode);
    this._late.delete(reqId);
  }

  /** Its line never reached the daemon. */
  private _withdraw(reqId: string, error: Error): void {
    const request = this._take(reqId);
    if (!request) return;
    this._order = this._order.filter((each) => each !== reqId);
    request.reject(this._ended(`stdin write error: ${error.message}`));
    this._startHead();
  }

  private _take(reqId: string): PendingRequest | undefined {
    const request = this._pending.get(reqId);
    this._pending.delete(reqId);
    clearTimeout(request?.timer);
    clearTimeout(request?.waitTimer);
    return request;
  }

  private _onProcessEnd(code: number | null): void {
    log(`process exited (code=${code})`);
    for (const reqId of [...this._pending.keys()]) {
      this._take(reqId)?.reject(this._ended(`process exited (code=${code})`));
    }
    for (const reqId of [...this._late.keys()]) this._settleLate(reqId, null);
    this._order = [];
    this._child = null;
    this._ready = false;
    this._endStart(new Error(`[Daemon] process exited before ready (code=${code})`));
  }

  private _ended(how: string): EngineEnded {
    return new EngineEnded(`[Daemon] ${how}`, this._shuttingDown);
  }
}

function describeFile(path: string): string {
  try {
    const { size, mtime } = statSync(path);
    return `exe size: ${size} bytes, modified: ${mtime.toISOString()}`;
  } catch (error) {
    return `exe stat error: ${messageOf(error)}`;
  }
}
