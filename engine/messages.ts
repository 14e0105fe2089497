import { type EngineMessage, REPLY_MARK } from '../app/shared/engineCommands.ts';

export type Send = (message: EngineMessage) => void;

export const printMessage: Send = (message) => {
  process.stdout.write(`${REPLY_MARK}${JSON.stringify(message)}\n`);
};

export function reasonOf(error: unknown): string {
  return error instanceof Error ? error.message || error.name : String(error);
}
