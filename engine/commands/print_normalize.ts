import { normalizePages } from '../copies/normalizePages.ts';
import { fixPdf } from '../rewrite/fixPdf.ts';
import type { Command } from '../runCommand.ts';

export const run: Command<'print_normalize'> = async (payload, send) => {
  const { status, code, reason, size_before, size_after, elapsed_ms, ...copy } = fixPdf(payload, send, normalizePages);
  if (status === 'failed') return { status, code: code === 'open_error' ? 'open_failed' : code!, elapsed_ms };
  return { status: status === 'created' ? 'applied' : 'not_needed', ...copy, elapsed_ms };
};
