const SIGNATURE = '\x89PNG\r\n\x1a\n';
/** Type and checksum of the empty chunk that ends every PNG. */
const END = 'IEND\xaeB`\x82';

export interface PictureSize {
  readonly width: number;
  readonly height: number;
}

/** Whether the Base64 text holds a whole PNG, and not one that is still being written. */
export function isCompletePng(base64: string): boolean {
  const bytes = decoded(base64);
  return bytes.length >= 16 && bytes.startsWith(SIGNATURE) && bytes.endsWith(END);
}

export function pngSize(base64: string): PictureSize | null {
  const bytes = decoded(base64.slice(0, 64));
  if (bytes.length < 24 || bytes.slice(12, 16) !== 'IHDR') return null;
  const view = new DataView(Uint8Array.from(bytes.slice(16, 24), (sign) => sign.charCodeAt(0)).buffer);
  return { width: view.getUint32(0), height: view.getUint32(4) };
}

/** One character for each byte; nothing when it is no Base64 text. */
function decoded(base64: string): string {
  try {
    return atob(base64);
  } catch {
    return '';
  }
}
