/** Reading what the web service announces: a pushed message may carry its fields in a record `payload`, a list item never does. */

export function announced(source: unknown, ...names: string[]): unknown {
  for (const record of [source, (source as { payload?: unknown } | null | undefined)?.payload]) {
    if (typeof record !== 'object' || record === null) continue;
    const name = names.find((each) => (record as Record<string, unknown>)[each] != null);
    if (name) return (record as Record<string, unknown>)[name];
  }
  return undefined;
}

/** The web service writes "0" where a field is empty. */
export function intakeText(value: unknown): string {
  const text = String(value ?? '').trim();
  return text === '0' ? '' : text;
}
