/** The folder beside a hot folder's queue in which the application notes the copies that it has finished. */
export const COPY_NOTES = 'copies';

/**
 * Tells the watcher that the file of the note's name is complete, whatever its end looks like: nobody needs to wait
 * for the rest of a damaged one. By size and time it knows whether somebody has put another file there since.
 */
export function copyNote({ size, mtimeMs }: { readonly size: number; readonly mtimeMs: number }): string {
  return `${size} ${mtimeMs}`;
}
