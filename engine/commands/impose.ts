/*
 * Answers a probe with the features, otherwise detects a size or, when there is an output, imposes
 * a book within failWithCode.
 */
import { failWithCode } from '../impose/failWithCode.ts';
import { detectSize, imposeBook } from '../impose/imposeBook.ts';
import type { Command } from '../runCommand.ts';

export const run: Command<'impose'> = async (request) => {
  if ('probe' in request) return { status: 'probe', features: ['creep'] };
  return failWithCode(() => ('no_output' in request ? { detect: detectSize(request) } : imposeBook(request)));
};
