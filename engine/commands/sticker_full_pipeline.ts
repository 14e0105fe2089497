/*
 * Runs the payload through inOwnProcess and passes each message on. Jobs whose 'rembg' message was
 * ok are remembered, so that a failure is reported as 'cutline' for them and as 'rembg' for the
 * others.
 */
import type { Command } from '../runCommand.ts';
import { inOwnProcess } from '../sticker/inOwnProcess.ts';

export const run: Command<'sticker_full_pipeline'> = async (payload, send) => {
  const withoutBackground = new Set<string>();
  await inOwnProcess(
    payload,
    (message) => {
      if (message['phase'] === 'rembg' && message.ok) withoutBackground.add(String(message.job_id));
      send(message);
    },
    (job_id) => {
      const failed = { job_id, ok: false, error: '' };
      if (withoutBackground.has(job_id)) send({ ...failed, phase: 'cutline' });
      else send({ ...failed, phase: 'rembg', error_type: 'model_failed', model: payload.model });
    },
  );
  return undefined;
};
