import {
  type CutMode,
  cutOutputModeOf,
  DEFAULT_DIE_CUT_NAME,
  DEFAULT_KISS_CUT_NAME,
  layerName,
  resolveCutNames,
  type StickerSettings,
} from '../../shared/sticker/stickerCutNames.ts';
import { serviceMediator } from '../base/ServiceMediator.ts';

/** The PDF of a sticker nesting that is printed and cut; it lies beside `nested.pdf`. */
export const PRODUCTION_PDF_NAME = 'nested_production.pdf';

const OTHER_KISS_CUT_NAMES = [DEFAULT_KISS_CUT_NAME, DEFAULT_DIE_CUT_NAME];
const REGISTER_LAYER_INDEX = 0;
const IMAGE_LAYER_INDEX = 3;

export interface OutputProfile {
  path: string;
  sha256: string;
  description: string;
}

/** The options of the engine's sticker commands, under the engine's own names. */
export interface StickerProduction {
  die_name: string;
  kiss_name: string;
  cut_mode: CutMode;
  include_kiss: boolean;
  layer_names: { register: string; image: string };
  /** Without one the PDF names no press. */
  output_profile: OutputProfile | null;
  srgb_profile_path: string;
  title: string;
}

export interface StickerProductionChoices {
  /** Finds the profile that the user chose for the product, when its file is still what it was. */
  resolveVerifiedProfile(product: string): Promise<OutputProfile | null>;
  includeKiss?: boolean;
  title?: string;
  srgbProfilePath?: string;
}

export function productionLayerNames(ns: StickerSettings): StickerProduction['layer_names'] {
  return {
    register: layerName(ns, REGISTER_LAYER_INDEX) || 'Register Mark',
    image: layerName(ns, IMAGE_LAYER_INDEX) || 'Image',
  };
}

export async function stickerProductionOptions(
  ns: StickerSettings,
  product: 'freecut' | 'stickerSheet',
  { resolveVerifiedProfile, includeKiss = true, title, srgbProfilePath }: StickerProductionChoices,
): Promise<StickerProduction> {
  const { die, kiss } = resolveCutNames(ns);
  return {
    die_name: die,
    // Records may have both under one name, as long as no kiss cut was wanted: it would cut through.
    kiss_name: kiss === die ? OTHER_KISS_CUT_NAMES.find((name) => name !== die)! : kiss,
    cut_mode: cutOutputModeOf(ns),
    include_kiss: includeKiss,
    layer_names: productionLayerNames(ns),
    output_profile: await resolveVerifiedProfile(product),
    srgb_profile_path: srgbProfilePath || serviceMediator.iccPath('sRGB2014.icc'),
    title: title || 'Moxtrel sticker',
  };
}
