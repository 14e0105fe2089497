import type { Command } from '../runCommand.ts';

export const run: Command<'impose_sample'> = async () => {
  throw new Error('not_built');
};
