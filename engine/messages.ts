/*
 * Writes each message to standard output as one marked line of JSON.
 */
import { type EngineMessage, REPLY_MARK } from '../app/shared/engineCommands.ts';

export type Send = (message: EngineMessage) => void;

export const printMessage: Send = (message) => {
  process.stdout.write(`${REPLY_MARK}${JSON.stringify(message)}\n`);
};
