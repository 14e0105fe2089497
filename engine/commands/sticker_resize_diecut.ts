import type { Command } from '../runCommand.ts';

export const run: Command<'sticker_resize_diecut'> = async () => {
  throw new Error('The die-cut line cannot be changed yet');
};
