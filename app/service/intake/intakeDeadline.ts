import { stat } from 'node:fs/promises';

const BYTES_A_MINUTE = 500 * 1024 * 1024;

/** How many seconds the engine may work on a file: more for a larger one, up to a limit. */
export function intakeDeadlineS(baseS: number, bytes: number, mostS: number): number {
  return Math.min(mostS, Math.round(baseS + (60 * bytes) / BYTES_A_MINUTE));
}

/** The same for a file; the engine says itself when it can't be read. */
export async function deadlineForFile(path: string, baseS: number, mostS: number): Promise<number> {
  const bytes = await stat(path).then(
    ({ size }) => size,
    () => 0,
  );
  return intakeDeadlineS(baseS, bytes, mostS);
}
