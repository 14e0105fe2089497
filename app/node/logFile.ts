import { appendFileSync, renameSync, statSync } from 'node:fs';
import { maskPhonesIn } from '../shared/maskPhones.ts';

/** A log that has become larger gives way to a new one, and takes the place of the one before it. */
const MOST_BYTES = 20 * 1024 * 1024;

const sizes = new Map<string, number>();

/** Adds to a log at once, so that the last words before a crash are there too. Customers' folders name their numbers. */
export function appendToLog(path: string, text: string): void {
  try {
    const masked = maskPhonesIn(text);
    const before = sizes.get(path) ?? statSync(path, { throwIfNoEntry: false })?.size ?? 0;
    appendFileSync(path, masked);
    const size = before + Buffer.byteLength(masked);
    sizes.set(path, size);
    if (size > MOST_BYTES) giveWay(path);
  } catch {
    // A full or read-only disk must not stop the work that is being logged.
  }
}

/** Threads and processes write to the same logs: another one may have begun a new one, which is still small. */
function giveWay(path: string): void {
  const { size } = statSync(path);
  sizes.set(path, size > MOST_BYTES ? 0 : size);
  if (size > MOST_BYTES) renameSync(path, `${path}.1`);
}
