/** A moment in the time zone of this computer, each part ready to be put into a name. */
export interface LocalTimeParts {
  y: string;
  mo: string;
  d: string;
  hh: string;
  mi: string;
  ss: string;
}

export function localParts(time: Date): LocalTimeParts {
  const two = (part: number) => String(part).padStart(2, '0');
  return {
    y: String(time.getFullYear()).padStart(4, '0'),
    mo: two(time.getMonth() + 1),
    d: two(time.getDate()),
    hh: two(time.getHours()),
    mi: two(time.getMinutes()),
    ss: two(time.getSeconds()),
  };
}

/** Null for what is no time. */
export function localPartsOfUtc(value: unknown): LocalTimeParts | null {
  const utc = normalizeUtc(value);
  return utc ? localParts(momentOf(utc)) : null;
}

/** Of a submission; one without a readable time counts as made now. A zone is not expected there and not read. */
export function submissionTime(submittedAt: unknown): LocalTimeParts {
  return localPartsOfUtc(String(submittedAt ?? '').slice(0, 19)) ?? localParts(new Date());
}

/** The same moment in ms since 1970; null when it can't be read. */
export function submissionMoment(submittedAt: unknown): number | null {
  const utc = normalizeUtc(String(submittedAt ?? '').slice(0, 19));
  return utc ? momentOf(utc).getTime() : null;
}

const SERVER_TIME = /^(\d{4}-\d\d-\d\d)[ T](\d\d):(\d\d)(?::(\d\d)(?:\.\d+)?)?\s*(?:Z|([+-])(\d\d):?(\d\d))?$/i;

/** A time of the web service as 'YYYY-MM-DD HH:MM:SS' in UTC; empty when it can't be read. */
export function normalizeUtc(value: unknown): string {
  const parts = SERVER_TIME.exec(String(value ?? '').trim());
  if (!parts) return '';
  const [, date = '', hours = '', minutes = '', seconds = '00', sign, zoneHours, zoneMinutes] = parts;
  const written = `${date} ${hours}:${minutes}:${seconds}`;
  const moment = momentOf(written);
  // A day or an hour that does not exist either can't be read or comes back as another one.
  if (Number.isNaN(moment.getTime()) || utcStamp(moment) !== written) return '';
  const offset = (Number(zoneHours ?? 0) * 60 + Number(zoneMinutes ?? 0)) * 60_000;
  return utcStamp(moment.getTime() - (sign === '-' ? -offset : offset));
}

const momentOf = (utc: string) => new Date(`${utc.replace(' ', 'T')}Z`);

/** A moment as the web service tells it. */
export function utcStamp(at: Date | number): string {
  return new Date(at).toISOString().slice(0, 19).replace('T', ' ');
}
