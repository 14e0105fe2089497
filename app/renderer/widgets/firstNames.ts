/** What a sentence has room for. */
export function firstNames(names: readonly string[], most: number): string {
  return names.slice(0, most).join(', ') + (names.length > most ? ' …' : '');
}
