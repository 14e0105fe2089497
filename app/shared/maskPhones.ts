const NUMBER_IN_BRACKETS = /\((\+?\d[\d-]{6,})\)/g;

/** Customers' folders carry their full phone numbers: of each, the last four digits remain. */
export function maskPhonesIn(text: string): string {
  return text.replace(NUMBER_IN_BRACKETS, (_, number: string) => `(…${number.replace(/\D/g, '').slice(-4)})`);
}
