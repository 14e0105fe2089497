import type { CommandThread } from './CommandThread.ts';

/** In milliseconds. */
const END_LIMIT = 2000;

/**
 * Ends the process when all that it printed is on its way. Node.js waits for every thread then, for good if need be: one
 * may be stuck in a network drive that doesn't answer, or in the compiler, which waits in turn for this thread.
 */
export function endProgram(exitCode: number, thread?: CommandThread): void {
  process.stdout.write('', async () => {
    setTimeout(endAtOnce, END_LIMIT);
    await thread?.end();
    process.exit(exitCode);
  });
}

/** For when nobody asks for an exit code any more: nothing can keep the process from this end. */
export const endAtOnce = () => process.kill(process.pid, 'SIGKILL');
