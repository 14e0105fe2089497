/** Why a fix is left out: the code is for programs, the reason stands in the shop's Korean report. */
export class FixFailure extends Error {
  /** Tells it apart from what the PDF library finds wrong with a file. */
  override readonly name = 'FixFailure';

  constructor(
    readonly code: string,
    readonly reason: string,
    /** What programs are told besides. */
    readonly details: object = {},
  ) {
    super(code);
  }
}
