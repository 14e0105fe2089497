export const SHOWS_TEXT: ReadonlySet<string> = new Set(['Tj', 'TJ', "'", '"']);

// Ways to paint text that leave no ink, as the operator `Tr` numbers them.

/** The words under a scanned page, for example. */
export const INVISIBLE = 3;

/** The letters only cut off what is painted after them. */
export const CLIPS_ONLY = 7;
