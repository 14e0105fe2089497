/*
 * Puts a wrapper in place of the browser's image decoder, where one exists.
 */
import { safeImageDecoderOver } from './SafeImageDecoder.ts';

if ('ImageDecoder' in globalThis) globalThis.ImageDecoder = safeImageDecoderOver(globalThis.ImageDecoder);
