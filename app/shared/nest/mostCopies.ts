/** Of one part. A higher number is a slip, such as a telephone number in a quantity field. */
export const MOST_COPIES = 999_999;

/** How many copies a text of digits asks for; one when it says nothing that makes sense. */
export function copiesIn(digits: string): number {
  const copies = Number.parseInt(digits, 10);
  return copies >= 1 && copies <= MOST_COPIES ? copies : 1;
}
