/** What a request answers that can fail without being refused. */
export type Outcome<T extends object = object> = ({ ok: true } & T) | { ok: false; error: string };
