/*
 * Makes the outlines of a hot folder with the payload's tolerance, decimals and growth, but a
 * fixed sampling of curves; the return value carries nothing.
 */
import { makeOutlines } from '../outline/makeOutlines.ts';
import type { Command } from '../runCommand.ts';

const CURVE_SAMPLES = 20;

export const run: Command<'convert_pdf_svg_flatten'> = async (payload, send) => {
  await makeOutlines(payload.hotfolder, send, {
    samples: CURVE_SAMPLES,
    tolerance: payload.rdp_eps,
    decimals: payload.decimals,
    growth: payload.offset,
  });
  return undefined;
};
