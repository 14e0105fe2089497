import { availableParallelism } from 'node:os';
import { fileURLToPath } from 'node:url';
import type { InferenceSession, Tensor } from 'onnxruntime-node';
import sharp from 'sharp';
import { messageOf } from '../../app/shared/errors.ts';
import type { Picture } from './readPicture.ts';

/** The model sees every picture as a square of so many pixels. */
export const SIDE = 1024;

/** The rest of the application works too: threads that have to wait for one another take twice as long then. */
const THREADS = Math.ceil(availableParallelism() / 2);

/** Tells a picture's subject from its background. */
export class BackgroundModel {
  readonly #session: InferenceSession;
  readonly #Tensor: typeof Tensor;

  private constructor(session: InferenceSession, tensor: typeof Tensor) {
    this.#session = session;
    this.#Tensor = tensor;
  }

  /** Pictures that are transparent already do without it. */
  static async load({ isSlow }: { isSlow: boolean }): Promise<BackgroundModel> {
    const { InferenceSession, Tensor } = await (isSlow ? loadSlowLibrary() : loadLibrary());
    const file = fileURLToPath(new URL('./background.onnx', import.meta.url));
    return new BackgroundModel(
      await InferenceSession.create(file, {
        // The arena keeps what it once took: another 700 MB for large photos.
        enableCpuMemArena: false,
        intraOpNumThreads: THREADS,
        extra: { session: { intra_op: { allow_spinning: '0' } } },
      }),
      Tensor,
    );
  }

  /** How far each pixel of the square belongs to the subject, from 0 to 255. */
  async findSubject({ pixels, width, height }: Picture): Promise<Uint8Array> {
    const square = await sharp(pixels, { raw: { width, height, channels: 4 } })
      .flatten({ background: '#fff' })
      .resize(SIDE, SIDE, { fit: 'fill' })
      .raw()
      .toBuffer();
    const planes = new Float32Array(3 * SIDE * SIDE);
    for (let at = 0; at < square.length; at++) {
      planes[(at % 3) * SIDE * SIDE + Math.floor(at / 3)] = (square[at]! - 128) / 256;
    }
    const input = new this.#Tensor('float32', planes, [1, 3, SIDE, SIDE]);
    const { output } = await this.#session.run({ input }, ['output']);
    return Uint8Array.from(output!.data as Float32Array, (share) =>
      Math.max(0, Math.min(255, Math.round(share * 255))),
    );
  }
}

type Library = Pick<typeof import('onnxruntime-node'), 'InferenceSession' | 'Tensor'>;

/** Not every Windows has what the library needs. */
async function loadLibrary(): Promise<Library> {
  try {
    return await import('onnxruntime-node');
  } catch (error) {
    console.error(messageOf(error));
    return loadSlowLibrary();
  }
}

/** Its WebAssembly form does the same in four times the time. */
async function loadSlowLibrary(): Promise<Library> {
  const library = await import('onnxruntime-web');
  library.env.wasm.numThreads = THREADS;
  return library;
}
