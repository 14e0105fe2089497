/** A failure of which the result message tells more than a text. */
export class CommandError extends Error {
  constructor(
    message: string,
    readonly details: Readonly<Record<string, unknown>>,
  ) {
    super(message);
  }
}
