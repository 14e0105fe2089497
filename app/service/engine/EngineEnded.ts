/** An engine process ended before its work did, which says nothing about the files it worked on. */
export class EngineEnded extends Error {
  constructor(
    message: string,
    /** The application wanted it to end: it is closing, or needs the work no more. */
    readonly onPurpose: boolean,
  ) {
    super(message);
  }
}

/** Does the work once more when the engine ended in the middle of it. */
export async function withSecondTry<T>(work: () => Promise<T>): Promise<T> {
  try {
    return await work();
  } catch (error) {
    if (!(error instanceof EngineEnded) || error.onPurpose) throw error;
    return work();
  }
}
