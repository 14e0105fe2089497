/** Why the text of a page stays as it is. The reason begins with a word by which the shop's report groups it. */
export class KeptText extends Error {
  override readonly name = 'KeptText';
  readonly reason: string;

  constructor(reason: string) {
    super(reason);
    this.reason = reason;
  }
}
