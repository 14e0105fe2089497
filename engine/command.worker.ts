/*
 * Runs commands posted to this thread, sends their messages on as they come and the ending last;
 * on the main thread parentPort is null and nothing listens.
 */
import { parentPort } from 'node:worker_threads';
import type { EngineMessage } from '../app/shared/engineCommands.ts';
import { type Ending, runCommand } from './runCommand.ts';

export { runCommand };

export type CommandReply = { message: EngineMessage } | Ending;

const reply = (answer: CommandReply) => parentPort?.postMessage(answer);

parentPort?.on('message', async (payload: unknown) => {
  reply(await runCommand(payload, (message) => reply({ message })));
});
