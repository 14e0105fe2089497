import { makeOutlines } from '../outline/makeOutlines.ts';
import type { Command } from '../runCommand.ts';

const DECIMALS = 4;

export const run: Command<'simplify_path'> = async (payload, send) => {
  await makeOutlines(payload.hotfolder, send, {
    samples: payload.bezier_samples,
    tolerance: payload.line_epsilon,
    decimals: DECIMALS,
    growth: payload.offset_px,
    adaptiveGrowth: payload.offset_adaptive ? payload.offset_k : 0,
  });
  return undefined;
};
