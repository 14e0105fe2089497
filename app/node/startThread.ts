import { setFlagsFromString } from 'node:v8';
import { Worker } from 'node:worker_threads';

// Node.js can hang for good while a thread starts or ends: its compiler in the background asks for memory then, and
// waits for the thread that waits for it. Neither `terminate()` nor `process.exit()` gets past that. Without it, threads
// compile by themselves, and so does this process.
setFlagsFromString('--no-concurrent-recompilation');

/** `script` is the path of a bundle, which `workerScript` tells. */
export function startThread(script: string, workerData?: unknown): Worker {
  return new Worker(script, { workerData, execArgv: [] });
}
