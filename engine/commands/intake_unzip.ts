import { extractArchive } from '../intake/extractArchive.ts';
import { listArchive } from '../intake/listArchive.ts';
import type { Command } from '../runCommand.ts';

export const run: Command<'intake_unzip'> = async (payload, send) =>
  payload.mode === 'extract' ? extractArchive(payload, send) : listArchive(payload.input);
