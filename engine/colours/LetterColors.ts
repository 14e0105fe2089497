/*
 * Finds the four inks for an RGB text colour. The constructor settles on one CMYK space, the given
 * profile if it loads and DeviceCMYK otherwise, and `method` records which and why. `convert`
 * matches greys against a table of how light each amount of black is, built once when first
 * needed, and sends other colours straight to that space.
 */
import { createHash } from 'node:crypto';
import { readWhenFree } from '../../app/node/filesNow.ts';
import type { ProfileIssue, Type3RgbFix, Type3RgbOptions } from '../../app/shared/intake/spot2cmykCommand.ts';
import * as mupdf from '../pdf/mupdf.ts';
import { fromByte, toProcess } from './processColors.ts';

type Method = Pick<Type3RgbFix, 'method' | 'profile' | 'profile_issue' | 'profile_selected'>;

/** Turns the colours of text into those of the shop's press, or of an ordinary one where its profile is not known. */
export class LetterColors {
  readonly method: Method;
  readonly #press: mupdf.ColorSpace;
  #blacks: Uint8Array | undefined;

  constructor({ profile, profile_issue, profile_selected }: Type3RgbOptions) {
    const loaded = profile ? loadProfile(profile) : undefined;
    this.#press = loaded instanceof mupdf.ColorSpace ? loaded : mupdf.ColorSpace.DeviceCMYK;
    // An issue found while loading comes before the one handed in, and `none` stands only where
    // there is neither.
    this.method =
      loaded instanceof mupdf.ColorSpace
        ? { method: 'icc', profile: profile!.description }
        : {
            method: 'approx',
            profile_issue: loaded ?? profile_issue ?? 'none',
            ...((profile_selected ?? profile) && { profile_selected: profile_selected ?? profile!.description }),
          };
  }

  /** Greys are printed in black alone: thin letters in four inks get coloured edges. */
  convert(pdf: mupdf.PDFDocument, space: mupdf.PDFObject, rgb: readonly number[]): number[] {
    const bytes = rgb.map((amount) => Math.round(Math.min(1, Math.max(0, amount)) * 255));
    const [red = 0, green, blue] = bytes;
    // Compared after rounding to bytes, so 0.5 and 0.501 both become 128 and count as equal.
    if (red === green && red === blue) return [0, 0, 0, fromByte(this.#blackOf(pdf, space, bytes))];
    return Array.from(toProcess(pdf, space, [bytes], this.#press), fromByte);
  }

  /** The amount of black that is as light as a grey. */
  #blackOf(pdf: mupdf.PDFDocument, space: mupdf.PDFObject, grey: number[]): number {
    const [light = 0] = toProcess(pdf, space, [grey], mupdf.ColorSpace.DeviceGray);
    this.#blacks ??= lightnessOfBlacks(this.#press);
    const distances = Array.from(this.#blacks, (black) => Math.abs(black - light));
    // The index is the amount of black, and among equally near ones the lowest wins. A lightness
    // of 0 therefore skips the search, so that it gets full black even where several amounts tie.
    return light === 0 ? 255 : distances.indexOf(Math.min(...distances));
  }
}

function loadProfile({ path, sha256 }: NonNullable<Type3RgbOptions['profile']>): mupdf.ColorSpace | ProfileIssue {
  try {
    const profile = readWhenFree(path);
    if (createHash('sha256').update(profile).digest('hex') !== sha256.toLowerCase()) return 'sha_mismatch';
    const press = new mupdf.ColorSpace(profile, 'Press');
    return press.isCMYK() ? press : 'invalid';
  } catch {
    // Errors in reading and in parsing both become an issue, which lets the constructor fall back.
    return 'load_failed';
  }
}

function lightnessOfBlacks(press: mupdf.ColorSpace): Uint8Array {
  const ramp = new mupdf.Pixmap(press, [0, 0, 256, 1], false);
  ramp.clear(0);
  const pixels = ramp.getPixels();
  // Four bytes make a pixel: black 3 is written at bytes 12 to 15.
  for (let black = 0; black < 256; black++) pixels.set([0, 0, 0, black], black * 4);
  const greys = ramp.convertToColorSpace(mupdf.ColorSpace.DeviceGray);
  // Copied before the pixmaps are destroyed, since their pixels lie in the library's memory.
  const lightness = Uint8Array.from(greys.getPixels());
  ramp.destroy();
  greys.destroy();
  return lightness;
}
