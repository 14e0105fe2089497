/*
 * Runs one fix stage in a separate engine process and turns whatever comes of it into a
 * `StageResult`. `commandOf` builds the part of the command that belongs to the stage, and
 * `runFixStage` adds the paths, the deadline and the producer. For colours, the output profile is
 * checked first, and trouble with it is passed to the engine as an issue instead of stopping the
 * stage.
 */
import { join } from 'node:path';
import { runtime } from '../../../node/runtime.ts';
import type { EngineMessage } from '../../../shared/engineCommands.ts';
import { messageOf } from '../../../shared/errors.ts';
import type { FixCommands, PdfToFix } from '../../../shared/intake/fixCommands.ts';
import type { FixStage, StageResult } from '../../../shared/intake/fixStages.ts';
import type { FontfixCommand } from '../../../shared/intake/fontfixCommand.ts';
import type { Spot2cmykCommand, Type3RgbOptions } from '../../../shared/intake/spot2cmykCommand.ts';
import { runSeparateEngine } from '../../engine/runSeparateEngine.ts';
import { resolveOutputProfile, verifyProfile } from '../../icc/outputProfiles.ts';
import type { IntakeCore } from '../IntakeCore.ts';
import { deadlineForFile } from '../intakeDeadline.ts';
import { qkProducer } from '../qkProducer.ts';
import type { FixPlan } from './fixPlan.ts';

/**
 * Seconds. `deadlineForFile` gets the stage's base and the common `MOST_S` along with the input.
 */
const BASE_S: Readonly<Record<FixStage, number>> = { structfix: 120, fontfix: 150, spot2cmyk: 150 };
const MOST_S = 600;
/** The engine ends by itself in time; one that doesn't is ended so much later. */
const KILL_MARGIN_S = 30;

const LABELS: Readonly<Record<FixStage, string>> = {
  structfix: 'IntakeStructfix',
  fontfix: 'IntakeFontfix',
  spot2cmyk: 'IntakeSpot2cmyk',
};

type Commands = FixCommands & FontfixCommand & Spot2cmykCommand;
/**
 * Leaves out the fields of `PdfToFix`, which are the same for each stage and are added in
 * `runFixStage`.
 */
type Payload<Name extends keyof Commands> = { type: Name } & Omit<Commands[Name]['payload'], keyof PdfToFix>;

/** Has the engine mend a PDF in one respect. It never fails, and the input stays as it is. */
export async function runFixStage(
  core: IntakeCore,
  stage: FixStage,
  { input, output, plan }: { input: string; output: string; plan: FixPlan },
  onProgress: (progress: EngineMessage) => void,
): Promise<StageResult> {
  const { logger } = core;
  const label = LABELS[stage];
  const deadline_s = await deadlineForFile(input, BASE_S[stage], MOST_S);
  // The process gets 30 seconds more than the engine was told: a deadline of 120 makes a limit of
  // 150,000 ms. Without that margin an engine about to report its own timeout could be ended
  // first.
  const { answer, failure, isKnown } = await runSeparateEngine({
    payload: { ...(await commandOf(core, stage, plan)), input, output, deadline_s, producer: qkProducer() },
    label,
    limitMs: (deadline_s + KILL_MARGIN_S) * 1000,
    onProgress,
  });
  // Has to come before the check of the answer, or an engine that lacks the command would count as
  // 'failed'.
  if (!isKnown) {
    logger.warn(`[R2Service] ${label}: 엔진에 이 명령이 없어 건너뜀`);
    return { status: 'unsupported' };
  }
  if (!answer?.ok) {
    const error = answer?.error ?? failure ?? '결과 없음';
    logger.warn(`[R2Service] ${label} 실패(다운로드·검사는 정상):`, { file: input, error });
    // The error text is the sole sign of a timeout here, so this wording must match what the
    // engine run reports.
    const code = error.includes('Process timeout') ? { code: 'timeout' } : {};
    return { status: 'failed', reason: '보정 프로그램이 도중에 끝남', ...code }; // The shop reads that in its report.
  }
  // `ok` has done its work; the other fields of the answer go on to the caller as they are.
  const { ok: _, ...result } = answer;
  logger.log(`[R2Service] ${label}:`, { file: input, status: result.status, elapsed_ms: result.elapsed_ms });
  return result;
}

/**
 * `satisfies` checks each command against its own payload type, so a misspelt or missing option
 * fails to compile.
 */
async function commandOf(core: IntakeCore, stage: FixStage, plan: FixPlan) {
  const { assetsDir } = core.mediator;
  switch (stage) {
    case 'structfix':
      return { type: 'intake_structfix', fixes: plan.structFixes } satisfies Payload<'intake_structfix'>;
    case 'fontfix':
      return {
        type: 'intake_fontfix',
        fonts_dir: join(assetsDir, 'fonts'),
        font_index_cache: join(runtime().userDataDir, 'intake-fontfix', 'font-index.json'),
      } satisfies Payload<'intake_fontfix'>;
    case 'spot2cmyk':
      return {
        type: 'intake_spot2cmyk',
        spot: plan.spotRisk,
        ...(plan.type3Rgb && { type3_rgb: await type3RgbOptions(core) }),
      } satisfies Payload<'intake_spot2cmyk'>;
  }
}

/** The press that the letters' new colours are for. Without its profile they are converted by a formula. */
async function type3RgbOptions({ mediator, logger }: IntakeCore): Promise<Type3RgbOptions> {
  // Each outcome carries this path, with or without a press profile.
  const srgb_path = mediator.iccPath('sRGB2014.icc');
  try {
    const chosen = await resolveOutputProfile('intake');
    // No profile chosen is told apart from one that was chosen but fails its check; the latter
    // also passes on its description, so that it can be named.
    if (!chosen) return { profile: null, srgb_path, profile_issue: 'none' };
    const { iccPath: path, iccSha256: sha256, iccDescription: description } = chosen;
    const check = await verifyProfile(chosen);
    if (check.ok) return { profile: { path, sha256, description }, srgb_path };
    return { profile: null, srgb_path, profile_issue: check.reason, profile_selected: description };
  } catch (error) {
    logger.warn('[R2Service] Type3 RGB 출력 프로파일 확인 실패 — 근사 변환:', messageOf(error));
    // An error ends here as an issue, so the stage still runs.
    return { profile: null, srgb_path, profile_issue: 'error' };
  }
}
