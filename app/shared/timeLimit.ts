/** The answer when it comes in time; else fails with `TimeLimitExceeded`. What was started runs on. */
export async function answerWithin<T>(limitMs: number, answer: Promise<T>): Promise<T> {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const tooLate = new Promise<never>((_, reject) => {
    timer = setTimeout(() => reject(new TimeLimitExceeded(limitMs)), limitMs);
  });
  try {
    return await Promise.race([answer, tooLate]);
  } finally {
    clearTimeout(timer);
  }
}

export class TimeLimitExceeded extends Error {
  override name = 'TimeLimitExceeded';
  /** The system's own code for it, so that callers need to know one code only. */
  readonly code = 'ETIMEDOUT';

  constructor(limitMs: number) {
    super(`No answer within ${limitMs} ms`);
  }
}
