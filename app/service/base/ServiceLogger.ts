import { rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { appendToLog } from '../../node/logFile.ts';
import { runtime } from '../../node/runtime.ts';

/**
 * The detailed log of a run, `nesting-debug.log`: emptied once a run, then one synchronous append a line, so that
 * the last lines before a crash are there.
 */
export interface ServiceLogger {
  log(message: string, data?: unknown): void;
  warn(message: string, data?: unknown): void;
  error(message: string, data?: unknown): void;
  /** To the file only. */
  debug(message: string, data?: unknown): void;
  fileOnly(message: string, data?: unknown): void;
}

/** Workers and child processes inherit this mark with the environment, so that they add to the log of their run. */
const EMPTIED = 'QK_LOG_EMPTIED';
let emptied = false;

const logFile = () => join(runtime().userDataDir, 'nesting-debug.log');

export function createLogger(name: string): ServiceLogger {
  const both = (level: string, console: (...words: unknown[]) => void) => (message: string, data?: unknown) => {
    console(`[${name}] ${message}`, data ?? '');
    write(name, level, message, data);
  };
  const toFile = (level: string) => (message: string, data?: unknown) => write(name, level, message, data);
  return {
    log: both('INFO', console.log),
    warn: both('WARN', console.warn),
    error: both('ERROR', console.error),
    debug: toFile('DEBUG'),
    fileOnly: toFile('INFO'),
  };
}

/** Empties the log, once a run. The first line written does it when the entry has not. */
export function initLogger(): void {
  if (emptied) return;
  try {
    rmSync(logFile(), { force: true });
    writeFileSync(logFile(), `========== Moxtrel Bridge Log Started: ${new Date().toISOString()} ==========\n`);
    emptied = true;
    process.env[EMPTIED] = '1';
    console.log(`[ServiceLogger] Log file cleared: ${logFile()}`);
  } catch (error) {
    console.error('[ServiceLogger] Failed to clear log file:', error);
  }
}

function write(name: string, level: string, message: string, data: unknown): void {
  if (!process.env[EMPTIED]) initLogger();
  appendToLog(logFile(), `[${new Date().toISOString()}] [${name}] [${level}] ${message}${asText(data)}\n`);
}

function asText(data: unknown): string {
  if (data === undefined || data === null) return '';
  if (typeof data !== 'object') return ` ${String(data)}`;
  try {
    return `\n  ${JSON.stringify(data, null, 2).replaceAll('\n', '\n  ')}`;
  } catch {
    return ' [Unstringifiable data]';
  }
}
