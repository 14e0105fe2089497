import { messageOf } from '../../app/shared/errors.ts';

/** The user is shown a code for what fails; what the system says would name files. */
export function failWithCode<Result>(work: () => Result): Result {
  try {
    return work();
  } catch (error) {
    throw new Error(codeOf(error), { cause: error });
  }
}

function codeOf(error: unknown): string {
  const message = messageOf(error);
  if (message.startsWith('ERR_')) return message;
  const { code } = error as NodeJS.ErrnoException;
  if (code) return code;
  console.error(error);
  return 'unexpected';
}
