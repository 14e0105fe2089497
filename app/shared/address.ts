/** The one origin of the application's own pages; the host answers it from disk and nothing of it leaves the machine. */
export const APP_ORIGIN = 'https://app.moxtrel.invalid';

const LOCAL_FILES = `${APP_ORIGIN}/local/`;

/** Address under which the application's own pages can show a file of this computer (a thumbnail, a PDF). */
export function localFileAddress(path: string): string {
  return LOCAL_FILES + encodeURIComponent(path);
}

/** The path behind such an address, or null for any other address. */
export function localFilePath(address: string): string | null {
  if (!address.startsWith(LOCAL_FILES)) return null;
  const [encoded = ''] = address.slice(LOCAL_FILES.length).split(/[?#]/);
  return decodeURIComponent(encoded);
}

/** The origin of an address, or null when it is no web address. Compare origins, never the beginning of an address. */
export function originOf(address: string): string | null {
  try {
    const { origin } = new URL(address);
    return origin === 'null' ? null : origin;
  } catch {
    return null;
  }
}

export function isWebAddress(address: unknown): address is string {
  return typeof address === 'string' && /^https?:\/\//i.test(address);
}
