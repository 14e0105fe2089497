import { basename } from 'node:path';
import { fileSha256 } from '../../../node/fileSha256.ts';
import { fileExists } from '../../../node/files.ts';
import { isDirectIntake } from '../../../shared/intake/directIntake.ts';
import type { FixStage } from '../../../shared/intake/fixStages.ts';
import { findingByCode, type InspectResult, inspectLevel } from '../../../shared/intake/inspection.ts';
import { isAiName } from '../../../shared/intake/madeNames.ts';
import type { CustomerIntakeSettings } from '../../../shared/settings/customerIntake.ts';
import type { IntakeCore } from '../IntakeCore.ts';
import { addOwnFindings } from './addOwnFindings.ts';
import type { ExaminedFile, FileToInspect } from './FileToInspect.ts';
import { type FinishedInspection, finishFile, type LastSteps, putAway } from './finishFile.ts';
import { type FixPlan, fixPlan } from './fixPlan.ts';
import type { IntakeSameFileIndex } from './IntakeSameFileIndex.ts';
import { inspectPdf } from './inspectPdf.ts';
import { fontfixJobSummary, inspectJobSummary, spotJobSummary, structfixJobSummary } from './jobSummaries.ts';
import { type Fixes, makeFixedCopy } from './makeFixedCopy.ts';
import { renameWithPages } from './renameWithPages.ts';

export interface InspectionSteps extends LastSteps {
  sameFiles: IntakeSameFileIndex;
}

/** What has been done to a file. Its share may go away in the middle: then it goes on from there. */
export interface BegunFile {
  examined?: ExaminedFile | null;
  copyJobId?: string | null;
  planned?: PlannedFixes;
  fixes?: Fixes;
}

interface PlannedFixes {
  plan: FixPlan;
  jobs: ReadonlyMap<FixStage, string>;
}

/**
 * Takes a received file from its inspection to its fixed copy, its record and its lines in the report, or only puts it
 * away.
 */
export async function inspectFile(
  core: IntakeCore,
  steps: InspectionSteps,
  file: FileToInspect,
  begun: BegunFile,
): Promise<FinishedInspection> {
  const settings = await core.settings();
  if (!settings.inspect && !begun.examined) core.jobs.drop(file.jobId);
  const examined = (begun.examined ??= settings.inspect ? await examine(core, steps, file, settings) : null);
  if (!examined) {
    let outlined = Promise.resolve();
    await putAway(steps, file);
    if (!settings.inspect && !isAiName(file.pdfPath)) {
      const copyJobId = (begun.copyJobId ??= steps.deliveries.announceCopy(file, settings));
      const deliver = await steps.deliveries.announce({ ...file, damaged: false, content: null }, { copyJobId });
      await deliver();
      outlined = steps.outlines.queue(file, { src: file.pdfPath, pages: 0, substitute: false, inspection: null });
    }
    return { recordPath: null, outlined };
  }
  const copyJobId = (begun.copyJobId ??= steps.deliveries.announceCopy(examined, settings));
  begun.planned ??= planFixes(core, examined, settings);
  begun.fixes ??= await mend(core, examined, begun.planned);
  return finishFile(core, steps, examined, begun.fixes, copyJobId);
}

/** Null: this engine can't inspect files. */
async function examine(
  core: IntakeCore,
  { sameFiles }: InspectionSteps,
  file: FileToInspect,
  settings: CustomerIntakeSettings,
): Promise<ExaminedFile | null> {
  const { jobId, ref, pdfPath, targetDir } = file;
  const { jobs, logger } = core;
  jobs.start(jobId);
  const waiting = jobs.jobsWhere(({ kind, state }) => kind === 'inspect' && state === 'queued');
  const [result, content] = await Promise.all([
    inspectPdf(pdfPath, ({ phase, done, total }) => jobs.progress(jobId, phase, done, total)),
    fileSha256(pdfPath).catch(() => null),
  ]);
  if (!result) {
    logger.warn('[R2Service] 엔진에 검사 명령이 없어 건너뜀:', ref.file);
    jobs.finish(jobId, 'failed', { code: 'unsupported' });
    return null;
  }
  // Whatever is wrong may be for want of its folder.
  if (!content || inspectLevel(result) !== 'ok') await file.reach.confirm();
  const isOpen = !result.ok || !findingByCode(result.findings)('open_failed');
  // Somebody has taken it out of the folder: that says nothing of the file, and nobody has to ask for it again.
  if (!isOpen && !(await fileExists(pdfPath))) throw new Error('파일 없음');
  // The user knows what he puts in himself.
  const known = isDirectIntake(ref.intake) ? null : content;
  await addOwnFindings(core, sameFiles, result, { ...file, content: known }, settings);
  const damaged = inspectLevel(result) === 'danger';
  const isNamedByPages = file.isOrder && !damaged;
  const path = isNamedByPages ? await nameByPages(core, file, result) : pdfPath;
  if (known) {
    const submittedAt = ref.intake.submitted_at || null;
    await sameFiles.remember(targetDir, { name: ref.file, ...known, submittedAt });
  }
  // A damaged file is handled like any other that is.
  const aiSibling = damaged ? null : file.aiSibling;
  return { ...file, pdfPath: path, result, damaged, aiSibling, content, queueDepth: waiting.length };
}

/** Answers where the file is now. Its jobs learn its new name, and so does whoever holds its `ref`. */
async function nameByPages(core: IntakeCore, file: FileToInspect, result: InspectResult): Promise<string> {
  const { pdfPath, ref, jobId, reach } = file;
  const { pages = 0, pdfium_pages } = result.ok ? result.info : {};
  // Two readers that don't agree would give the shop a wrong number.
  if (pages === 0 || pages !== pdfium_pages) return pdfPath;
  const path = await renameWithPages(core, pdfPath, pages, (renamedTo) => core.unfinished.change(ref, { renamedTo }));
  if (path === pdfPath) {
    await reach.confirm(); // Else it gets its name when its folder is back.
    return path;
  }
  const to = basename(path);
  core.logger.log('[R2Service] 페이지 수 접미사:', { from: ref.file, to });
  ref.file = to;
  for (const id of [ref.fileKey, jobId]) core.jobs.update(id, { file: to, path });
  return path;
}

function planFixes(core: IntakeCore, file: ExaminedFile, settings: CustomerIntakeSettings): PlannedFixes {
  const { jobId, ref, pdfPath, result, aiSibling } = file;
  const { jobs } = core;
  const plan = fixPlan(result, settings, { ai: isAiName(pdfPath), pdfSibling: aiSibling !== null });
  // Before the inspection ends, or the batch could end in between.
  const stageJobs = new Map(plan.stages.map((stage) => [stage, core.addFileJob(stage, ref, pdfPath)]));
  const summary = { ...inspectJobSummary(result), ...(aiSibling && { aiPdfSibling: true }) };
  jobs.finish(jobId, result.ok ? 'done' : 'failed', summary);
  return { plan, jobs: stageJobs };
}

async function mend(core: IntakeCore, file: ExaminedFile, planned: PlannedFixes): Promise<Fixes> {
  const { jobId, pdfPath: path, damaged, reach } = file;
  const { jobs } = core;
  const fixes = await makeFixedCopy(core, { path, damaged, reach, ...planned });
  const outcomes = outcomesOf(fixes);
  for (const [stage, id] of planned.jobs) {
    const outcome = outcomes[stage];
    if (outcome) jobs.finish(id, outcome.state, outcome.summary);
  }
  if (fixes.final) jobs.update(jobId, { summary: { final: { ...fixes.final } } });
  return fixes;
}

function outcomesOf({ struct, fontfix, spot, final }: Fixes) {
  const nameWith = (stage: FixStage) => (final?.applied.includes(stage) ? final.name : null);
  return {
    structfix: struct && structfixJobSummary(struct, nameWith('structfix')),
    fontfix: fontfix && fontfixJobSummary(fontfix, nameWith('fontfix')),
    spot2cmyk: spot && spotJobSummary(spot, nameWith('spot2cmyk')),
  };
}
