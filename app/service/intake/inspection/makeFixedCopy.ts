import { readdir, rm } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { isFolderWithinReach } from '../../../node/askFolder.ts';
import { fileExists, renameWhenFree } from '../../../node/files.ts';
import { readRecord, writeRecord } from '../../../node/recordFile.ts';
import { runtime } from '../../../node/runtime.ts';
import { messageOf } from '../../../shared/errors.ts';
import type {
  ColourStage,
  FinalCopy,
  FixStage,
  FontStage,
  StageResult,
  StructureStage,
} from '../../../shared/intake/fixStages.ts';
import { finalFixName } from '../../../shared/intake/madeNames.ts';
import type { IntakeCore } from '../IntakeCore.ts';
import type { Reach } from '../workWithinReach.ts';
import type { FixPlan } from './fixPlan.ts';
import { runFixStage } from './runFixStage.ts';

/** What came of each stage, null for one that the file did not need, and the one copy that holds what they mended. */
export interface Fixes {
  struct: StructureStage | null;
  fontfix: FontStage | null;
  spot: ColourStage | null;
  final: FinalCopy | null;
}

interface FileToFix {
  path: string;
  plan: FixPlan;
  /** Nobody can mend it. */
  damaged: boolean;
  /** The jobs of the planned stages. */
  jobs: ReadonlyMap<FixStage, string>;
  reach: Pick<Reach, 'confirm'>;
}

/** What a stage writes has the name of the fixed copy and this behind it. */
const WORK_ENDINGS: Readonly<Record<FixStage, string>> = {
  structfix: '.s.part',
  fontfix: '.f.part',
  spot2cmyk: '.c.part',
};

/** The engine's own unfinished files included. */
const IS_WORK = /^\.[sfc]\.part(\..+\.tmp)?$/;

/**
 * Mends a received file, stage by stage, each from what the one before has made. The result lies beside the file, which
 * stays as it is. A stage that fails leaves its part of the work undone. All of it fails only for want of the folder.
 */
export async function makeFixedCopy(core: IntakeCore, file: FileToFix): Promise<Fixes> {
  const { path, plan, damaged } = file;
  const name = finalFixName(basename(path));
  const finalPath = join(dirname(path), name);
  if (plan.stages.length === 0) return fixesOf(new Map(), null);
  if (damaged) return notRun(plan, 'skipped_damaged', null);
  if (await fileExists(finalPath)) {
    return notRun(plan, 'exists', { name, path: finalPath, applied: [], exists: true });
  }
  const unlessItFails = (task: Promise<void>) =>
    task.catch((error) => core.logger.warn('[R2Service] 보정 중간 파일 정리 실패:', messageOf(error)));
  await unlessItFails(beginWork(finalPath));
  return runStages(core, file, finalPath).finally(() => unlessItFails(endWork(finalPath)));
}

/** Removes what an application that was killed has left of a file's stages. */
export async function tidyUpFixes(): Promise<void> {
  const note = await readRecord(notePath(), isNote);
  // While its share is away it stays: the file is mended anew, which removes it too.
  if (note && (await isFolderWithinReach(dirname(note.finalPath)))) await endWork(note.finalPath);
}

async function runStages(core: IntakeCore, { path, plan, jobs, reach }: FileToFix, finalPath: string): Promise<Fixes> {
  const results = new Map<FixStage, StageResult>();
  const applied: FixStage[] = [];
  let input = path;
  for (const stage of plan.stages) {
    const output = finalPath + WORK_ENDINGS[stage];
    const jobId = jobs.get(stage) ?? '';
    core.jobs.start(jobId);
    const result = await runFixStage(core, stage, { input, output, plan }, ({ phase, done, total }) =>
      core.jobs.progress(jobId, phase, done, total),
    );
    const purpose = stage === 'spot2cmyk' ? { spot_on: plan.spotRisk } : {};
    results.set(stage, { ...purpose, ...result });
    if ((result.status === 'created' || result.status === 'partial') && (await fileExists(output))) {
      input = output;
      applied.push(stage);
    } else {
      await reach.confirm();
    }
  }
  if (applied.join() === 'structfix' && !plan.structSubstantive) {
    results.set('structfix', {
      ...results.get('structfix'),
      status: 'none',
      code: 'no_final',
      reason: '폰트 보정·별색 변환본이 만들어지지 않아 따로 남기지 않음',
    });
    return fixesOf(results, null);
  }
  const final = applied.length ? await promote(core, input, finalPath, applied) : null;
  if (!final) await reach.confirm();
  return fixesOf(results, final);
}

/** The last stage's copy becomes the fixed one, unless somebody has put one there meanwhile. */
async function promote(core: IntakeCore, work: string, path: string, applied: FixStage[]): Promise<FinalCopy | null> {
  const name = basename(path);
  try {
    return await core.withMoveLock(async () => {
      if (await fileExists(path)) return { name, path, applied: [], exists: true };
      await renameWhenFree(work, path);
      return { name, path, applied, exists: false };
    });
  } catch (error) {
    core.logger.warn('[R2Service] 보정본 저장(이름 바꾸기) 실패:', { file: path, error: messageOf(error) });
    return null;
  }
}

function notRun(plan: FixPlan, status: 'skipped_damaged' | 'exists', final: FinalCopy | null): Fixes {
  const results = new Map<FixStage, StageResult>(plan.stages.map((stage) => [stage, { status }]));
  const colours = { status, spot_on: plan.spotRisk, ...(plan.type3Rgb && { type3_rgb: { status } }) };
  if (results.has('spot2cmyk')) results.set('spot2cmyk', colours);
  return fixesOf(results, final);
}

function fixesOf(results: ReadonlyMap<FixStage, StageResult>, final: FinalCopy | null): Fixes {
  const resultOf = (stage: FixStage) => results.get(stage) ?? null;
  return { struct: resultOf('structfix'), fontfix: resultOf('fontfix'), spot: resultOf('spot2cmyk'), final };
}

async function beginWork(finalPath: string): Promise<void> {
  await writeRecord(notePath(), { finalPath });
  await removeWork(finalPath); // Of a run that was cut off: the stages would take it for their own.
}

async function endWork(finalPath: string): Promise<void> {
  await removeWork(finalPath);
  await rm(notePath(), { force: true });
}

async function removeWork(finalPath: string): Promise<void> {
  const [folder, name] = [dirname(finalPath), basename(finalPath)];
  for (const entry of await readdir(folder).catch(() => [])) {
    if (entry.startsWith(name) && IS_WORK.test(entry.slice(name.length)))
      await rm(join(folder, entry), { force: true });
  }
}

function notePath(): string {
  return join(runtime().userDataDir, 'intake-fix.json');
}

function isNote(value: unknown): value is { finalPath: string } {
  return typeof (value as { finalPath?: unknown } | null)?.finalPath === 'string';
}
