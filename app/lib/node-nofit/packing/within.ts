/** The nearest value from 0 to `most`. */
export function within(value: number, most: number): number {
  return Math.max(0, Math.min(value, most));
}
