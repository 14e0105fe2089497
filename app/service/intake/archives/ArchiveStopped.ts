import { messageOf } from '../../../shared/errors.ts';
import type { StopCode } from './archiveCodes.ts';

/** The archive is not unpacked, and nothing of it lies in the customer's folder. */
export class ArchiveStopped extends Error {
  constructor(
    readonly code: StopCode,
    reason?: unknown,
  ) {
    super(typeof reason === 'string' ? reason : '');
  }
}

/** Why something failed, without the paths that the system puts into its messages. */
export function reasonOf(error: unknown): string {
  return (error as NodeJS.ErrnoException).code ?? messageOf(error);
}
