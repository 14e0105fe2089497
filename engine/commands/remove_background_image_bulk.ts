import type { Command } from '../runCommand.ts';
import { inOwnProcess } from '../sticker/inOwnProcess.ts';

export const run: Command<'remove_background_image_bulk'> = async (payload, send) => {
  await inOwnProcess(payload, send, (job_id) => send({ job_id, ok: false, error: '' }));
  return undefined;
};
