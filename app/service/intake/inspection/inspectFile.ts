import { basename } from 'node:path';
import { messageOf } from '../../../shared/errors.ts';
import { isDirectIntake } from '../../../shared/intake/directIntake.ts';
import type { FinalCopy, FixStage } from '../../../shared/intake/fixStages.ts';
import { type InspectResult, inspectLevel } from '../../../shared/intake/inspection.ts';
import { isAiName } from '../../../shared/intake/madeNames.ts';
import { placementSummary } from '../../../shared/intake/placement.ts';
import type { IntakeCore } from '../IntakeCore.ts';
import type { Originals } from '../originals/Originals.ts';
import { updateIntakeInspectReport } from '../records/folderLines.ts';
import { type InspectedFile, intakeRecordPath, saveIntakeInspectRecord } from '../records/inspectRecord.ts';
import { archiveMemberRecordId, directKey, intakeKey, refResultKey } from '../records/keys.ts';
import { inspectBlock } from '../report/fileBlock.ts';
import type { InspectionOrder } from '../steps.ts';
import { addOwnFindings } from './addOwnFindings.ts';
import { fixPlan } from './fixPlan.ts';
import { fileSha256, type IntakeSameFileIndex } from './IntakeSameFileIndex.ts';
import { inspectPdf } from './inspectPdf.ts';
import { buildIntakeTiming, type IntakeTiming } from './intakeTiming.ts';
import { fontfixJobSummary, inspectJobSummary, spotJobSummary, structfixJobSummary } from './jobSummaries.ts';
import { type Fixes, makeFixedCopy } from './makeFixedCopy.ts';
import { renameWithPages } from './renameWithPages.ts';
import type { Sibling } from './SiblingSearch.ts';

export interface InspectionSteps {
  originals: Pick<Originals, 'placeAndApply' | 'finishDiscard'>;
  sameFiles: IntakeSameFileIndex;
  /** Tells the web service of an inspection. Nobody waits for it. */
  sendSummary(recordPath: string): void;
}

export interface FileToInspect extends InspectionOrder {
  jobId: string;
  /** An Illustrator file came with a PDF of its name. */
  aiSibling: Sibling | null;
}

/**
 * A received file on its way to its fixed copy, its record and its lines in the report. Answers where the record is; null
 * when the file was only put away.
 */
export async function inspectFile(
  core: IntakeCore,
  steps: InspectionSteps,
  file: FileToInspect,
): Promise<string | null> {
  const { jobId, ref, targetDir, archive } = file;
  const { jobs, logger } = core;
  const settings = await core.settings();
  if (!settings.inspect) {
    jobs.drop(jobId);
    await putAway(steps, file);
    return null;
  }

  jobs.start(jobId);
  const waiting = jobs.jobsWhere(({ kind, state }) => kind === 'inspect' && state === 'queued');
  const direct = isDirectIntake(ref.intake) ? ref.intake : null;
  const [result, content] = await Promise.all([
    inspectPdf(file.pdfPath, ({ phase, done, total }) => jobs.progress(jobId, phase, done, total)),
    direct ? null : fileSha256(file.pdfPath).catch(() => null),
  ]);
  if (!result) {
    logger.warn('[R2Service] 엔진에 검사 명령이 없어 건너뜀:', ref.file);
    jobs.finish(jobId, 'failed', { code: 'unsupported' });
    await putAway(steps, { ...file, inspectJob: jobId });
    return null;
  }
  await addOwnFindings(core, steps.sameFiles, result, { ...file, content }, settings);
  const level = inspectLevel(result);
  const damaged = level === 'danger';
  const aiSibling = damaged ? null : file.aiSibling;

  const pdfPath = damaged || !file.isOrder ? file.pdfPath : await nameByPages(core, file, result);
  if (content) {
    const submittedAt = ref.intake.submitted_at || null;
    await steps.sameFiles.remember(targetDir, { name: ref.file, ...content, submittedAt });
  }

  const plan = fixPlan(result, settings, { ai: isAiName(pdfPath), pdfSibling: aiSibling !== null });
  const { origName: _, ...about } = ref;
  // Before the inspection ends, or the batch could end in between.
  const stageJobs = new Map(plan.stages.map((stage) => [stage, jobs.add(stage, { ...about, path: pdfPath })]));
  const summary = { ...inspectJobSummary(result), ...(aiSibling && { aiPdfSibling: true }) };
  jobs.finish(jobId, result.ok ? 'done' : 'failed', summary);
  const fixes = await makeFixedCopy(core, { path: pdfPath, plan, damaged, jobs: stageJobs });
  finishStages(core, stageJobs, fixes);
  const { final } = fixes;
  if (final) jobs.update(jobId, { summary: { final: { ...final } } });

  let placement = await putAway(steps, { ...file, pdfPath, inspectJob: jobId, damaged, final });
  const at = new Date();
  const recordPath = intakeRecordPath(file.contentCode, pdfPath, at, recordIdOf(file));
  const isSaved = await saveRecord(core, {
    ...{ ...file, ...fixes, pdfPath, fileName: ref.file, result, placement, aiSibling, at, recordPath },
    directId: direct?.direct_id ?? null,
    timing: timingOf(core, jobId, ref.fileKey, waiting.length),
  });
  if (isSaved && !archive && !direct) steps.sendSummary(recordPath);
  if (placement.pendingDiscard) {
    const [finalPath, resultKey] = [final?.path ?? null, refResultKey(ref)];
    const held = { placement, finalPath, recordPath, resultKey, fileName: ref.file };
    placement = await steps.originals.finishDiscard({ ...held, ref, jobId });
  }

  const block = inspectBlock(ref.file, result, { ...fixes, placement: placementSummary(placement), aiSibling });
  const reportPath = await updateIntakeInspectReport(core, targetDir, ref.file, block).catch((error) => {
    logger.warn('[R2Service] 검사 요약 기록 실패:', { file: ref.file, error: messageOf(error) });
    return null;
  });
  jobs.update(jobId, { summary: { reportPath } });
  logger.log('[R2Service] PDF 검사:', {
    ...{ file: ref.file, level, elapsed_ms: result.ok ? result.info.elapsed_ms : null },
    ...{ structfix: fixes.struct?.status, fontfix: fixes.fontfix?.status, spot2cmyk: fixes.spot?.status },
    ...{ final: final?.name, placement: [placement.action, placement.code].filter(Boolean).join(':') },
  });
  return isSaved ? recordPath : null;
}

/** Puts the received file where the shop wants it, whatever came of its inspection. */
function putAway(
  { originals }: InspectionSteps,
  {
    pdfPath,
    archive,
    inspectJob,
    damaged = false,
    final = null,
    ...file
  }: FileToInspect & { inspectJob?: string; damaged?: boolean; final?: FinalCopy | null },
) {
  const isAi = isAiName(pdfPath);
  return originals.placeAndApply({
    ...{ policy: file.policy, filePath: pdfPath, targetDir: file.targetDir, ref: file.ref, damaged },
    type: isAi ? 'other' : 'pdf',
    fromArchive: archive !== undefined,
    fixedNow: final !== null && !final.exists,
    finalExisted: final?.exists === true && !isAi,
    finalName: final?.name ?? null,
    jobId: inspectJob ?? null,
  });
}

/** Answers where the file is now. Its jobs learn its new name, and so does whoever holds its `ref`. */
async function nameByPages(core: IntakeCore, file: FileToInspect, result: InspectResult): Promise<string> {
  const { pdfPath, ref, jobId } = file;
  const { pages = 0, pdfium_pages } = result.ok ? result.info : {};
  // Two readers that don't agree would give the shop a wrong number.
  if (pages === 0 || pages !== pdfium_pages) return pdfPath;
  const path = await renameWithPages(core, pdfPath, pages);
  if (path === pdfPath) return path;
  const to = basename(path);
  core.logger.log('[R2Service] 페이지 수 접미사:', { from: ref.file, to });
  ref.file = to;
  for (const id of [ref.fileKey, jobId]) core.jobs.update(id, { file: to, path });
  return path;
}

function finishStages(core: IntakeCore, jobs: ReadonlyMap<FixStage, string>, fixes: Fixes): void {
  const { struct, fontfix, spot, final } = fixes;
  const nameWith = (stage: FixStage) => (final?.applied.includes(stage) ? final.name : null);
  const outcomes = {
    structfix: struct && structfixJobSummary(struct, nameWith('structfix')),
    fontfix: fontfix && fontfixJobSummary(fontfix, nameWith('fontfix')),
    spot2cmyk: spot && spotJobSummary(spot, nameWith('spot2cmyk')),
  };
  for (const [stage, jobId] of jobs) {
    const outcome = outcomes[stage];
    if (outcome) core.jobs.finish(jobId, outcome.state, outcome.summary);
  }
}

/** Null: the record goes by the web service's id of the file. */
function recordIdOf({ archive, ref }: FileToInspect): string | null {
  if (archive) return archiveMemberRecordId(archive);
  return isDirectIntake(ref.intake) ? `${directKey(ref.intake.direct_id)}_${intakeKey(ref.fileKey)}` : null;
}

async function saveRecord(core: IntakeCore, file: InspectedFile): Promise<boolean> {
  try {
    await saveIntakeInspectRecord(core, file);
    return true;
  } catch (error) {
    core.logger.warn('[R2Service] 검사 기록 저장 실패:', { file: file.fileName, error: messageOf(error) });
    return false;
  }
}

function timingOf(core: IntakeCore, jobId: string, fileKey: string, queueDepth: number): IntakeTiming | null {
  const ofFile = core.jobs.jobsWhere((job) => job.fileKey === fileKey);
  const ran = (stage: FixStage) => ofFile.find(({ kind, state }) => kind === stage && state !== 'skipped');
  const stages = { structfix: ran('structfix'), fontfix: ran('fontfix'), spot2cmyk: ran('spot2cmyk') };
  return buildIntakeTiming(
    {
      download: ofFile.find(({ id, kind }) => id === fileKey && kind === 'download'),
      inspect: ofFile.find(({ id }) => id === jobId),
      stages,
    },
    { finishedAt: Date.now(), queueDepth },
  );
}
