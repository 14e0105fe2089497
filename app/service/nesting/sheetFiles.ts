import { join } from 'node:path';
import { messageOf } from '../../shared/errors.ts';
import { t } from '../../shared/i18n/i18n.ts';
import type { OffsetEntry } from '../../shared/nest/nestingResult.ts';
import type { NestingOptionsRecord } from '../../shared/settingsRecords.ts';
import type { ServiceLogger } from '../base/ServiceLogger.ts';
import { serviceMediator } from '../base/ServiceMediator.ts';
import { runEngine } from '../engine/runEngine.ts';
import {
  type ResolvedProfile,
  resolveOutputProfile,
  resolveVerifiedProfile,
  verifyProfile,
} from '../icc/outputProfiles.ts';
import { PRODUCTION_PDF_NAME, stickerProductionOptions } from '../sticker/stickerProduction.ts';
import { FailureToTell } from './FailureToTell.ts';
import { isSticker, type JobOptions } from './jobSettings.ts';
import type { NestConfig } from './records.ts';

export interface SheetOrder extends JobOptions {
  productType: string;
  config: NestConfig;
  workFolder: string;
  /** The job's folder and the uuid that names it. */
  output: { folder: string; uuid: string };
}

/** The saved settings that say how the sheet is printed and cut; read anew for every sheet. */
export interface OutputSettings {
  keyring: NestingOptionsRecord | null;
  sticker: NestingOptionsRecord | null;
}

/**
 * Writes `nested.pdf`; in cut mode "qk" the finished print PDF, and the cut PDF beside it. Answers the names of fonts
 * that the parts use and do not hold.
 */
export async function createNestedPdf(
  { productType, config, workFolder, output, nestOptions }: SheetOrder,
  offsets: OffsetEntry[],
  { keyring }: Pick<OutputSettings, 'keyring'>,
  logger: ServiceLogger,
): Promise<string[]> {
  const forSticker = isSticker(productType);
  const finalize = !forSticker && keyring?.cutMode === 'qk' ? await finishedOutput(keyring, logger) : null;
  const secondMark = (nestOptions.registerMark2 || 0) / 2;
  logger.log(`Nested PDF of ${output.uuid}: ratio ${nestOptions.nestRatio}, border 0, ${offsets.length} offsets`);
  const { fonts_missing = [] } = await runEngine({
    payload: {
      type: 'creating_nest_pdf',
      process_id: output.uuid,
      hotfolder: workFolder,
      ratio: nestOptions.nestRatio,
      padding: 0,
      is_mark: forSticker ? nestOptions.registerMarkEnabled !== false : (config.isMark ?? true),
      mark_margin: config.markMargin ?? nestOptions.registerMarkMargin ?? 2.5,
      mark_radius: config.markRadius ?? (nestOptions.registerMark ?? 10) / 2,
      ...(secondMark > 0 && { mark_radius2: secondMark }),
      mark_type: forSticker && nestOptions.registerMarkType !== 'circle' ? 'L' : 'circle',
      mark_l_length: nestOptions.regMarkLLength ?? 20,
      mark_l_line_width: nestOptions.regMarkLLineWidth ?? 1,
      mark_l_margin: nestOptions.regMarkLMargin ?? 15,
      ...(offsets.length > 0 && { offsets }),
      ...(finalize && { finalize }),
    },
    label: 'NestPDF',
    timeout: 300_000,
  });
  return fonts_missing;
}

/** Gives the cut lines of `nested.pdf` their spot colour. */
export async function addSpotColor(pdf: string, { spotColorOption }: JobOptions): Promise<void> {
  const { layerName, layerNames = [], spotName, cmykValues } = spotColorOption;
  await runEngine({
    payload: {
      type: 'add_spot_color',
      input: pdf,
      output: pdf,
      layer_name: layerName,
      spot_name: spotName,
      cmyk_values: cmykValues,
      // The option's own tint holds the width of the cut line; as ink it would print a 0.1 mm line at 10 %.
      tint: 1,
      ...(layerNames.length > 1 && { layer_names: layerNames }),
    },
    label: 'SpotColor',
    timeout: 120_000,
  });
}

/** Makes the PDF that stickers are printed and cut from. */
export async function createProductionPdf(
  folder: string,
  settings: NestingOptionsRecord | null,
  logger: ServiceLogger,
): Promise<{ ok: boolean; error?: string | undefined }> {
  try {
    const options = await stickerProductionOptions(settings ?? {}, 'freecut', {
      resolveVerifiedProfile,
      title: 'Moxtrel sticker (freecut)',
    });
    await runEngine({
      payload: {
        type: 'sticker_production_pdf',
        input: join(folder, 'nested.pdf'),
        output: join(folder, PRODUCTION_PDF_NAME),
        ...options,
      },
      label: 'StickerProductionPDF',
      timeout: 300_000,
    });
    logger.log('Production PDF: made');
    return { ok: true };
  } catch (error) {
    logger.log(`Production PDF: ${messageOf(error)}`.slice(0, 500));
    return { ok: false, error: messageOf(error) };
  }
}

/** The profile that the finished print PDF names. It is the chosen one or none: no other ever takes its place. */
export async function requireQkOutputProfile(logger: ServiceLogger): Promise<ResolvedProfile> {
  const profile = await resolveOutputProfile('keyring');
  const check = await verifyProfile(profile);
  if (profile && check.ok) {
    const { iccDescription, origin, iccPath, iccSha256 } = profile;
    logger.log(`Output profile: ${iccDescription} (${origin}) ${iccPath} ${iccSha256}`);
    return profile;
  }
  const reason = check.ok ? 'none' : check.reason;
  const detail = 'detail' in check ? check.detail : '';
  const message = `출력 프로파일 오류(${reason}): ${profile?.iccPath || '-'} ${detail}`.trim();
  logger.error(message);
  const told = { desc: profile?.iccDescription ?? '', path: profile?.iccPath ?? '' };
  throw new FailureToTell(message, t(profileTexts[reason], told));
}

const profileTexts = {
  none: 'nesting.iccProfileNone',
  missing: 'nesting.iccProfileMissing',
  sha_mismatch: 'nesting.iccProfileChanged',
  invalid: 'nesting.iccProfileInvalid',
} as const;

async function finishedOutput(settings: NestingOptionsRecord, logger: ServiceLogger) {
  const { iccPath, iccSha256, iccDescription } = await requireQkOutputProfile(logger);
  return {
    ...settings,
    outputProfile: { path: iccPath, sha256: iccSha256, description: iccDescription },
    srgbProfilePath: serviceMediator.iccPath('sRGB2014.icc'),
  };
}
