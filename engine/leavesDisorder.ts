/**
 * Whether an error may have left a library unusable in this thread. It tells a bad file by a plain error and goes on.
 * Any other came out of the middle of its work: a crash of its compiled code, or a disk that could not be read on.
 */
export function leavesDisorder(error: unknown): boolean {
  if (!(error instanceof Error) || error.name !== 'Error') return true;
  return 'syscall' in error ? error.syscall === 'read' : error.cause !== undefined && leavesDisorder(error.cause);
}
