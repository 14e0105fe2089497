/** A failure whose reason the user must read. */
export class FailureToTell extends Error {
  constructor(
    message: string,
    /** In the user's language. */
    readonly userMessage: string,
  ) {
    super(message);
  }
}
