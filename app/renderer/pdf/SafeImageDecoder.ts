import { withoutColourProfile } from './jpegProfile.ts';

/**
 * The browser's own image decoder, made fit for the PDF renderer: only for JPEG, which it decodes several times
 * faster than the renderer does, and without colour conversion, which it gets wrong for some embedded profiles.
 */
export function safeImageDecoderOver(Native: typeof ImageDecoder): typeof ImageDecoder {
  return class SafeImageDecoder extends Native {
    readonly toBitmap: boolean;

    constructor(request: ImageDecoderInit) {
      const isJpeg = request.type === 'image/jpeg' && Boolean(request.data);
      super(isJpeg ? rawColours(request) : request);
      this.toBitmap = isJpeg;
    }

    override async decode(options?: ImageDecodeOptions): Promise<ImageDecodeResult> {
      const result = await super.decode(options);
      return this.toBitmap && typeof OffscreenCanvas === 'function' ? asBitmap(result) : result;
    }

    static override async isTypeSupported(type: string): Promise<boolean> {
      return type === 'image/jpeg' && Native.isTypeSupported(type);
    }
  };
}

function rawColours(request: ImageDecoderInit): ImageDecoderInit {
  const { data } = request;
  if (data instanceof ReadableStream) return request;
  const bytes = ArrayBuffer.isView(data)
    ? new Uint8Array(data.buffer, data.byteOffset, data.byteLength)
    : new Uint8Array(data);
  return { ...request, data: withoutColourProfile(bytes) as BufferSource, colorSpaceConversion: 'none' };
}

/** A video frame is converted to RGB each time it is drawn, a bitmap only once. */
function asBitmap(result: ImageDecodeResult): ImageDecodeResult {
  try {
    const { image } = result;
    const { displayWidth: width, displayHeight: height } = image;
    const canvas = new OffscreenCanvas(width, height);
    const context = canvas.getContext('2d')!;
    if (width % 2 === 0 && height % 2 === 0) {
      context.drawImage(image, 0, 0);
    } else {
      // Drawn one to one, a frame with an odd side takes five times as long.
      context.imageSmoothingEnabled = false;
      context.drawImage(image, 0, 0, width, height + 0.0001);
    }
    const bitmap = canvas.transferToImageBitmap();
    image.close();
    return { ...result, image: bitmap as unknown as VideoFrame };
  } catch {
    return result; // It can be drawn all the same, only more slowly.
  }
}
