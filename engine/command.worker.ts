import { parentPort } from 'node:worker_threads';
import type { EngineMessage } from '../app/shared/engineCommands.ts';
import { runCommand } from './runCommand.ts';

/** The daemon's thread for commands: whatever a broken file does to it, the daemon itself stays. */
export type CommandReply = { message: EngineMessage } | { exitCode: number };

const reply = (answer: CommandReply) => parentPort?.postMessage(answer);

parentPort?.on('message', async (payload: unknown) => {
  reply({ exitCode: await runCommand(payload, (message) => reply({ message })) });
});
