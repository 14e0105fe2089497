/** What the numbers in Illustrator files mean to a person. */

const VERSION = /^\d{1,3}(\.\d{1,3}){0,3}$/;

/** Name of the format in which a file was saved; null for what is no version. */
export function aiFormatName(version: string | null | undefined, after2020 = 'CC(2020 이후)'): string | null {
  const written = aiCreatorVersion(version);
  if (!written) return null;
  const major = Number.parseInt(written, 10);
  if (major === 11) return 'CS';
  if (major >= 12 && major <= 16) return `CS${major - 10}`;
  if (major >= 17 && major <= 23) return 'CC';
  return major === 24 ? after2020 : written;
}

/** The version of the program that saved a file, if it is one. */
export function aiCreatorVersion(version: string | null | undefined): string | null {
  const written = version?.trim() ?? '';
  return VERSION.test(written) ? written : null;
}

const MEBIBYTE = 1024 ** 2;

export function aiBytesText(bytes: unknown): string {
  const size = Math.max(0, Number(bytes) || 0);
  if (size >= 10 * MEBIBYTE) return `${(size / MEBIBYTE).toFixed(1)} MB`;
  return `${Math.max(size > 0 ? 1 : 0, Math.round(size / 1024)).toLocaleString('en-US')} KB`;
}
