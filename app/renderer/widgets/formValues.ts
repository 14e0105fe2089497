/** Field name to the id of its element; a group of radio buttons goes by the name that its buttons share. */
export type FieldIds<Values> = { readonly [K in keyof Values]: string };

/**
 * Check boxes give a boolean and everything else a string, number fields included: the cast
 * converts nothing.
 */
export function readFields<Values extends object>(ids: FieldIds<Values>): Values {
  const read = Object.entries<string>(ids).map(([name, id]) => [name, readField(id)]);
  return Object.fromEntries(read) as Values;
}

/** The same, without the fields that the page doesn't have. */
export function readFieldsThere<Values extends object>(ids: FieldIds<Values>): Partial<Values> {
  // Sorted out before reading, since `readField` gives '' for a missing field too, just as for an
  // empty one.
  const there = Object.entries<string>(ids).filter(([, id]) => fieldOf(id) || radiosOf(id).length > 0);
  return readFields(Object.fromEntries(there) as FieldIds<Partial<Values>>);
}

/**
 * Goes by `values`, not by `ids`: fields without an entry there keep what they show.
 */
export function fillFields<Values extends object>(ids: FieldIds<Values>, values: Partial<Values>): void {
  for (const [name, value] of Object.entries(values)) fillField(ids[name as keyof Values], value);
}

type Field = HTMLInputElement | HTMLSelectElement;

const fieldOf = (id: string) => document.getElementById(id) as Field | null;
const radiosOf = (name: string) => [...document.querySelectorAll<HTMLInputElement>(`input[name="${name}"]`)];

function readField(id: string): string | boolean {
  const field = fieldOf(id);
  // Without an element of this id it is taken as the name of a radio group; with no button chosen
  // the answer is ''.
  if (!field) return radiosOf(id).find(({ checked }) => checked)?.value ?? '';
  return field.type === 'checkbox' ? (field as HTMLInputElement).checked : field.value;
}

function fillField(id: string, value: unknown): void {
  const field = fieldOf(id);
  // Compared strictly with the button's string, so a value that fits none leaves the whole group
  // unchosen.
  if (!field) for (const radio of radiosOf(id)) radio.checked = radio.value === value;
  else if (typeof value === 'boolean') (field as HTMLInputElement).checked = value;
  else field.value = String(value);
}
