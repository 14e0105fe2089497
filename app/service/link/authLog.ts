type Field = string | number | boolean | null | undefined;

/** Fields that could carry a secret or name a person: they never reach the log. */
const PRIVATE_FIELDS = new Set(['token', 'state', 'email', 'user', 'url', 'login', 'login_id']);

/** One line for each step of a login, on standard output. Identities go in through `shortId` only. */
export function authLog(step: string, fields: Readonly<Record<string, Field>> = {}): void {
  try {
    process.stdout.write(`${authLogLine(step, fields)}\n`);
  } catch {
    // A closed output must not end a login.
  }
}

export function authLogLine(step: string, fields: Readonly<Record<string, Field>>): string {
  const parts = Object.entries(fields)
    .filter(([key, value]) => value !== undefined && !PRIVATE_FIELDS.has(key.toLowerCase()))
    .map(([key, value]) => `${key}=${oneWord(value)}`);
  return ['[auth]', oneWord(step), ...parts].join(' ');
}

export function shortId(id: string | null | undefined): string | null {
  return id ? id.slice(0, 8) : null;
}

function oneWord(value: Field): string {
  return String(value).replace(/\s+/g, '_').slice(0, 120);
}
