/*
 * Hands the job to a process of its own, with a callback that reports a job as not ok.
 */
import type { Command } from '../runCommand.ts';
import { inOwnProcess } from '../sticker/inOwnProcess.ts';

export const run: Command<'creating_cutting_line'> = async (payload, send) => {
  await inOwnProcess(payload, send, (job_id) => send({ job_id, ok: false, error: '' }));
  return undefined;
};
