/*
 * Hands the payload to resizeDieCut and answers with an empty object.
 */
import type { Command } from '../runCommand.ts';
import { resizeDieCut } from '../sticker/resizeDieCut.ts';

export const run: Command<'sticker_resize_diecut'> = async (payload) => {
  resizeDieCut(payload);
  return {};
};
