/*
 * Closes the handling of one examined file: it announces the delivery, puts the original away,
 * delivers the print copy, saves the record and writes the folder's report, in that order. The
 * later steps feed on the earlier ones, as the record holds the outcome of both the placement and
 * the print copy. A record or report that can't be written is logged and becomes null, while a
 * failed announcement or delivery rejects. Queueing the outlined copy is left to a promise in the
 * result, so a folder out of reach doesn't hold up the caller. putAway also serves files that were
 * not examined.
 */
import { isFolderWithinReach, whenWithinReach } from '../../../node/askFolder.ts';
import { messageOf } from '../../../shared/errors.ts';
import { isDirectIntake } from '../../../shared/intake/directIntake.ts';
import type { FixStage } from '../../../shared/intake/fixStages.ts';
import { inspectLevel } from '../../../shared/intake/inspection.ts';
import { isAiName } from '../../../shared/intake/madeNames.ts';
import { type PlacementOutcome, placementSummary } from '../../../shared/intake/placement.ts';
import { type Deliveries, fileToPrint } from '../delivery/Deliveries.ts';
import type { IntakeCore } from '../IntakeCore.ts';
import type { Originals } from '../originals/Originals.ts';
import type { FileToOutline, OutlineCopies } from '../outlines/OutlineCopies.ts';
import { outlineSubstitute } from '../outlines/outlineSummary.ts';
import { updateIntakeInspectReport } from '../records/folderLines.ts';
import { intakeRecordPath, saveIntakeInspectRecord } from '../records/inspectRecord.ts';
import { archiveMemberRecordId, directKey, intakeKey, refResultKey } from '../records/keys.ts';
import { type FileStory, inspectBlock } from '../report/fileBlock.ts';
import type { ExaminedFile, FileToInspect } from './FileToInspect.ts';
import { buildIntakeTiming, type IntakeTiming } from './intakeTiming.ts';
import type { Fixes } from './makeFixedCopy.ts';

export interface LastSteps {
  originals: Pick<Originals, 'placeAndApply' | 'finishDiscard'>;
  /** Tells the web service of an inspection. Nobody waits for it. */
  sendSummary(recordPath: string): void;
  /**
   * inspectFile calls announceCopy early and keeps the job id it gets; finishFile only hands that
   * id on to announce.
   */
  deliveries: Pick<Deliveries, 'announceCopy' | 'announce'>;
  outlines: Pick<OutlineCopies, 'queue'>;
}

export interface FinishedInspection {
  /** Where its record is; null when there is none. */
  recordPath: string | null;
  /** Done when the copy with outlined text waits on disk: an application that ends before has to begin anew. */
  outlined: Promise<void>;
}

/** Puts an inspected file where the shop wants it, and writes down what is known of it. */
export async function finishFile(
  core: IntakeCore,
  steps: LastSteps,
  file: ExaminedFile,
  fixes: Fixes,
  copyJobId: string | null,
): Promise<FinishedInspection> {
  const { jobId, ref, archive } = file;
  const { final } = fixes;
  const at = new Date();
  // Settled before anything is saved, because the announcement needs the path now and saveRecord
  // writes to the same one later. The one `at` serves the path, the record and inspectedAt, so
  // they can't disagree.
  const path = intakeRecordPath(file.contentCode, file.pdfPath, at, recordIdOf(file));
  const finalPath = final?.path ?? null;
  const { info } = file.result.ok ? file.result : {};
  // A failed inspection has no info and counts as 0 pages; otherwise the second reader's count
  // steps in only where the first gave none.
  const pages = info?.pages ?? info?.pdfium_pages ?? 0;
  // Only the first half of the delivery: the function it answers with is called once the original
  // has been put away.
  const deliver = await steps.deliveries.announce(file, { finalPath, copyJobId, recordPath: path, pages });
  file.isDelivered = true;
  const placement = await putAway(steps, file, { damaged: file.damaged, final });
  const printCopy = await deliver();
  // Has to follow both the placement and the delivery, since their outcomes go into the record.
  const recordPath = await saveRecord(core, file, fixes, { placement, printCopy, at, path });
  // An archive is told of as a whole, and what the user puts in himself is nobody else's business.
  if (recordPath && !archive && !isDirectIntake(ref.intake)) steps.sendSummary(recordPath);

  const held = { placement, finalPath, recordPath: path, resultKey: refResultKey(ref) };
  // A discard left pending is finished only after the attempt to save the record. The report and
  // the log then tell of `placed`, while the record keeps the earlier `placement`.
  const placed = placement.pendingDiscard
    ? await steps.originals.finishDiscard({ ...held, fileName: ref.file, ref, jobId })
    : placement;
  // A function, because it may have to run a second time when the folder comes back; the job's
  // reportPath is then replaced by that of the later run.
  const tellFolder = async () => {
    const reportPath = await report(core, file, { ...fixes, printCopy }, placed);
    core.jobs.update(jobId, { summary: { reportPath } });
  };
  await tellFolder();
  // Without a saved record the outlined copy is queued with no inspection to refer to.
  const inspection = recordPath === null ? null : { recordPath, inspectedAt: at.toISOString() };
  // Not awaited here. If the folder is away, the report is written again first, and only then is
  // the outlined copy queued.
  const outlined = againIfAway(file, tellFolder).then(() => outline(steps, file, fixes, { pages, inspection }));
  core.logger.log('[R2Service] PDF 검사:', {
    file: ref.file,
    level: inspectLevel(file.result),
    final: final?.name,
    structfix: fixes.struct?.status,
    fontfix: fixes.fontfix?.status,
    spot2cmyk: fixes.spot?.status,
    print_copy: printCopy?.status,
    placement: [placed.action, placed.code].filter(Boolean).join(':'),
  });
  return { recordPath, outlined };
}

/** Does once more what can't have succeeded if the file's folder is away now. No other file waits for that. */
async function againIfAway({ policy: { baseDir } }: ExaminedFile, step: () => Promise<void>): Promise<void> {
  // Asked after the first report was tried: a folder that is within reach at this moment gets no
  // second one, even if the first failed for another reason.
  if (await isFolderWithinReach(baseDir)) return;
  await whenWithinReach(baseDir);
  await step();
}

/** Nobody waits for that copy: it may be made hours later. */
async function outline(
  { outlines }: LastSteps,
  file: ExaminedFile,
  { fontfix, final }: Fixes,
  about: Pick<FileToOutline, 'pages' | 'inspection'>,
): Promise<void> {
  // A damaged file gets no outlined copy, and neither does one for which fileToPrint finds nothing
  // to print.
  const src = file.damaged ? null : await fileToPrint(file, final?.path ?? null);
  if (src) await outlines.queue(file, { src, substitute: outlineSubstitute(fontfix, final), ...about });
}

/**
 * Has the original placed, telling the placement whether a fixed copy was made just now or was
 * there before. Without the last argument, as for a file that wasn't examined, it counts as
 * undamaged and without a fixed copy. The strict comparisons matter: a missing `final` is neither
 * `fixedNow` nor `finalExisted`. An earlier copy isn't reported as such for an Illustrator name.
 */
export async function putAway(
  { originals }: LastSteps,
  { pdfPath, targetDir, policy, ref, archive, jobId, reach }: FileToInspect,
  { damaged, final }: Partial<Pick<Fixes, 'final'> & Pick<ExaminedFile, 'damaged'>> = {},
): Promise<PlacementOutcome> {
  const isAi = isAiName(pdfPath);
  const placement = await originals.placeAndApply({
    policy,
    filePath: pdfPath,
    targetDir,
    ref,
    jobId,
    type: isAi ? 'other' : 'pdf',
    fromArchive: archive !== undefined,
    damaged: damaged === true,
    fixedNow: final?.exists === false,
    finalExisted: final?.exists === true && !isAi,
    finalName: final?.name ?? null,
  });
  // A failure may only mean that the folder is away, so that is settled before the outcome is
  // used; if confirm rejects, the caller gets no placement at all.
  if (!placement.ok) await reach.confirm();
  return placement;
}

/** Null: the record goes by the web service's id of the file. */
function recordIdOf({ archive, ref }: FileToInspect): string | null {
  // Comes first, so a member of an archive goes by its archive even if the user put that in
  // himself.
  if (archive) return archiveMemberRecordId(archive);
  return isDirectIntake(ref.intake) ? `${directKey(ref.intake.direct_id)}_${intakeKey(ref.fileKey)}` : null;
}

/** Answers null when it can't be written; the file goes on without it. */
async function saveRecord(
  core: IntakeCore,
  file: ExaminedFile,
  fixes: Fixes,
  {
    placement,
    printCopy,
    at,
    path,
  }: Pick<FileStory, 'printCopy'> & { placement: PlacementOutcome; at: Date; path: string },
): Promise<string | null> {
  const { intake } = file.ref;
  try {
    // The file and its fixes are spread first, so that the fields named below win over any of the
    // same name.
    await saveIntakeInspectRecord(core, {
      ...file,
      ...fixes,
      placement,
      at,
      fileName: file.ref.file,
      printCopy: printCopy?.status ?? 'off',
      printNormalize: printCopy?.norm ?? null,
      directId: isDirectIntake(intake) ? intake.direct_id : null,
      timing: timingOf(core, file),
      recordPath: path,
    });
    return path;
  } catch (error) {
    core.logger.warn('[R2Service] 검사 기록 저장 실패:', { file: file.ref.file, error: messageOf(error) });
    return null;
  }
}

/**
 * Picks the file's jobs by its key: the download is the one whose id is that key, the inspection
 * the one with jobId. Skipped stages are left out, so their time falls to the step before. The end
 * is the moment the record is put together, before the report is written.
 */
function timingOf(core: IntakeCore, { jobId, ref: { fileKey }, queueDepth }: ExaminedFile): IntakeTiming | null {
  const ofFile = core.jobs.jobsWhere((job) => job.fileKey === fileKey);
  const ran = (stage: FixStage) => ofFile.find(({ kind, state }) => kind === stage && state !== 'skipped');
  return buildIntakeTiming(
    {
      download: ofFile.find(({ id, kind }) => id === fileKey && kind === 'download'),
      inspect: ofFile.find(({ id }) => id === jobId),
      stages: { structfix: ran('structfix'), fontfix: ran('fontfix'), spot2cmyk: ran('spot2cmyk') },
    },
    { finishedAt: Date.now(), queueDepth },
  );
}

async function report(
  core: IntakeCore,
  { ref: { file }, targetDir, result, aiSibling }: ExaminedFile,
  story: Fixes & Pick<FileStory, 'printCopy'>,
  placement: PlacementOutcome,
): Promise<string | null> {
  try {
    const block = inspectBlock(file, result, { ...story, placement: placementSummary(placement), aiSibling });
    // The await keeps a rejection inside this try; without it the failure would pass the catch and
    // stop finishFile.
    return await updateIntakeInspectReport(core, targetDir, file, block);
  } catch (error) {
    core.logger.warn('[R2Service] 검사 요약 기록 실패:', { file, error: messageOf(error) });
    return null;
  }
}
