/** PDF points per millimetre. */
export const perMM = 72 / 25.4;
