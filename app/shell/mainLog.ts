import { join } from 'node:path';
import { appendToLog } from '../node/logFile.ts';

/** Keeps everything this process prints in `main-debug.log` of the user data folder, over all runs. */
export function startMainLog(userDataDir: string): void {
  const file = join(userDataDir, 'main-debug.log');
  const append = (text: string) => appendToLog(file, text);

  append(`\n[${new Date().toISOString()}] === main process boot (pid=${process.pid}) ===\n`);
  copyWrites(process.stdout, 'OUT', append);
  copyWrites(process.stderr, 'ERR', append);

  // One part failing must not close the window on the user's work.
  process.on('unhandledRejection', (reason) => console.error('[Main] Unhandled rejection:', reason));
  process.on('uncaughtException', (error) => console.error('[Main] Uncaught exception:', error));
}

export function copyWrites(stream: NodeJS.WriteStream, tag: string, append: (text: string) => void): void {
  const write = stream.write;
  stream.write = function (this: NodeJS.WriteStream, ...args: Parameters<typeof write>) {
    const text = textOf(args[0]);
    append(`[${new Date().toISOString()}] [${tag}] ${text}${text.endsWith('\n') ? '' : '\n'}`);
    return write.apply(this, args);
  } as typeof write;
  // The terminal that started the application may be closed long before the application is.
  stream.on('error', () => {});
}

function textOf(chunk: unknown): string {
  return chunk instanceof Uint8Array ? Buffer.from(chunk).toString() : String(chunk);
}
