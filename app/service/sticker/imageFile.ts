import { open } from 'node:fs/promises';
import type { ImageCheck } from '../../shared/mediator/events.ts';

/** How files begin, a letter for each byte. */
const KINDS: readonly [start: RegExp, mime: string, ext: string][] = [
  [/^\xff\xd8\xff/, 'image/jpeg', 'jpg'],
  [/^\x89PNG\r\n/, 'image/png', 'png'],
  [/^GIF8/, 'image/gif', 'gif'],
  [/^RIFF.{4}WEBP/s, 'image/webp', 'webp'],
  [/^(II\*\0|MM\0\*)/, 'image/tiff', 'tif'],
  [/^BM/, 'image/bmp', 'bmp'],
  [/^%PDF-/, 'application/pdf', 'pdf'],
];

export async function imageCheck(path: string): Promise<ImageCheck> {
  const file = await open(path);
  try {
    const { buffer, bytesRead } = await file.read(Buffer.alloc(16));
    const start = buffer.toString('latin1', 0, bytesRead);
    const [, mime = null, ext = null] = KINDS.find(([kind]) => kind.test(start)) ?? [];
    return { isImage: Boolean(mime?.startsWith('image/')), mime, ext };
  } finally {
    await file.close();
  }
}
