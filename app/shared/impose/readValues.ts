/** What a stored record or a form says, whatever it holds. */

export function readRecord(value: unknown): Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value) ? (value as Record<string, unknown>) : {};
}

export function readText(value: unknown, otherwise: string): string {
  return value === undefined || value === null ? otherwise : String(value);
}

/** Within the limits; an emptied field is the lowest value, not the default. */
export function readNumber(value: unknown, otherwise: number, lowest: number, highest: number): number {
  const number = numberIn(value);
  return Number.isFinite(number) ? Math.min(highest, Math.max(lowest, number)) : otherwise;
}

/** NaN for what is no number. */
export function numberIn(value: unknown): number {
  return value === null || ['number', 'string', 'boolean'].includes(typeof value) ? Number(value) : Number.NaN;
}
