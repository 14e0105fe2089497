import { JobThreads } from '../jobThreads.ts';
import type { JpegState, scanJpeg } from './JpegScanner.ts';
import { gradeOfLoss, type PictureState, WHOLE } from './pictureState.ts';

/** Small pictures decode faster, and their last lines still tell where the data ended. */
const SMALL = 160;

export type ScanJpeg = (jpeg: Uint8Array) => ReturnType<typeof scanJpeg> | Promise<ReturnType<typeof scanJpeg>>;

/** For hundreds of scanned pages; a few pictures are done before the first thread has started. */
export function scanInThreads(): ScanJpeg {
  const threads = new JobThreads<Uint8Array, JpegState | undefined>('jpeg.worker');
  return async (jpeg) => {
    let state: JpegState | undefined;
    await threads.run([jpeg], (_, outcome) => {
      if ('value' in outcome) state = outcome.value;
    });
    return state;
  };
}

export async function checkJpeg(data: Uint8Array, scan: ScanJpeg): Promise<PictureState> {
  const start = Buffer.from(data.buffer, data.byteOffset, Math.min(data.length, 1024)).indexOf('\xff\xd8', 0, 'latin1');
  if (start < 0) return { grade: 'missing', missing: 100 };
  const jpeg = data.subarray(start);
  const state = await scan(jpeg);
  return state ? gradeOfJpeg(state) : decodeJpeg(jpeg);
}

function gradeOfJpeg({ lost, isChanged, hasEndMark }: JpegState): PictureState {
  const loss = gradeOfLoss(100 * lost);
  if (loss.grade !== 'minor') return loss;
  return isChanged ? { grade: 'unknown' } : hasEndMark ? WHOLE : { grade: 'minor' };
}

/** For those that grow sharper with each part of their data. */
async function decodeJpeg(jpeg: Uint8Array): Promise<PictureState> {
  const sharp = await (pictures ??= loadPictureLibrary());
  const decode = (data: Uint8Array, failOn: 'warning' | 'none') =>
    sharp(data, { failOn, limitInputPixels: false })
      .resize(SMALL, null, { kernel: 'nearest' })
      .greyscale()
      .raw()
      .toBuffer({ resolveWithObject: true });
  const problemOf = (data: Uint8Array) =>
    decode(data, 'warning').then(
      () => '',
      (error: Error) => error.message,
    );
  const problem = await problemOf(jpeg);
  if (!problem) return WHOLE;
  if (/Unsupported JPEG/.test(problem)) return { unsupported: 'DCTDecode', reason: 'unsupported' };
  if (FEW_BYTES_TOO_MUCH.test(problem) || !(await problemOf(Buffer.concat([jpeg, END_MARK]))))
    return { grade: 'minor' };
  try {
    const { data: pixels, info } = await decode(jpeg, 'none');
    const loss = gradeOfLoss((100 * emptyLines(pixels, info.width, info.height)) / info.height);
    return loss.grade === 'minor' ? { grade: 'unknown' } : loss; // It may only be less sharp.
  } catch {
    return { grade: 'missing', missing: 100 };
  }
}

const END_MARK = Buffer.from([0xff, 0xd9]);
const FEW_BYTES_TOO_MUCH = /: \d{1,2} extraneous bytes/;

/** Loaded for the first JPEG: most documents have none, and it takes as long as reading a hundred pages. */
let pictures: ReturnType<typeof loadPictureLibrary> | undefined;

async function loadPictureLibrary() {
  const { default: sharp } = await import('sharp');
  sharp.cache(false);
  sharp.concurrency(1); // Pictures are checked side by side.
  return sharp;
}

/** Decoders fill with middle grey what the data does not reach. */
function emptyLines(pixels: Uint8Array, width: number, height: number): number {
  const isEmpty = (pixel: number) => pixel >= 126 && pixel <= 130;
  let lines = 0;
  while (lines < height && pixels.subarray((height - lines - 1) * width, (height - lines) * width).every(isEmpty))
    lines++;
  return lines;
}
