import { FacilityUnavailable } from '../host/index.ts';
import { messageOf } from '../shared/errors.ts';
import { answerWithin } from '../shared/timeLimit.ts';

/** Does one step of a sequence that goes on whatever happens; a failure, or no end in time, is in the main log. */
export async function attempt(name: string, work: () => unknown, limitMs?: number): Promise<void> {
  try {
    const done = Promise.resolve(work());
    await (limitMs === undefined ? done : answerWithin(limitMs, done));
  } catch (error) {
    // The host has already said what this machine lacks.
    console.error(`[Shell] ${name}:`, error instanceof FacilityUnavailable ? error.message : error);
  }
}

/** The answer, or what went wrong as an answer of its own. */
export async function orFailure<T>(answer: () => T | Promise<T>): Promise<T | { ok: false; error: string }> {
  try {
    return await answer();
  } catch (error) {
    return { ok: false, error: messageOf(error) };
  }
}

/** Services come after the pages' channels, and some are not part of every build. */
export function present<T>(service: T | undefined, name: string): T {
  if (!service) throw new Error(`${name} is not available`);
  return service;
}
