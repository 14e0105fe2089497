import { maskPhonesIn } from '../../shared/maskPhones.ts';
import type { ServiceConsole } from '../base/Service.ts';

const DEEPEST = 5;

/** Folders carry customers' full phone numbers; in the log only the last four digits of each remain. */
export function maskingLogger(logger: ServiceConsole): ServiceConsole {
  const masked =
    (write: (...words: unknown[]) => void) =>
    (...words: unknown[]) =>
      write(...words.map((word) => maskPhones(word)));
  return {
    log: masked(logger.log.bind(logger)),
    info: masked(logger.info.bind(logger)),
    warn: masked(logger.warn.bind(logger)),
    error: masked(logger.error.bind(logger)),
  };
}

export function maskPhones(value: unknown, depth = 0): unknown {
  if (typeof value === 'string') return maskPhonesIn(value);
  if (typeof value !== 'object' || value === null) return value;
  if (value instanceof Error) return maskedError(value);
  if (depth >= DEEPEST) return value;
  if (Array.isArray(value)) return value.map((each) => maskPhones(each, depth + 1));
  return Object.fromEntries(Object.entries(value).map(([name, field]) => [name, maskPhones(field, depth + 1)]));
}

/** The system names the path of the file in its errors. */
function maskedError(error: Error): Error {
  const stack = error.stack ?? error.message;
  const masked = maskPhones(stack) as string;
  if (masked === stack) return error;
  const fields = maskPhones({ ...error }) as object;
  return Object.assign(new Error(maskPhones(error.message) as string), fields, { name: error.name, stack: masked });
}
