import type { Command } from '../runCommand.ts';

export const run: Command<'impose'> = async (request) => {
  if ('probe' in request) return { status: 'probe', features: ['creep'] };
  throw new Error('not_built');
};
