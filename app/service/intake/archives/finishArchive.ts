import { readRecord, writeRecord } from '../../../node/recordFile.ts';
import { messageOf } from '../../../shared/errors.ts';
import {
  originalsMark,
  type PlacementOutcome,
  placementItem,
  placementRecord,
} from '../../../shared/intake/placement.ts';
import type { IntakeCore } from '../IntakeCore.ts';
import type { Originals } from '../originals/Originals.ts';
import { updateIntakeInspectReport } from '../records/folderLines.ts';
import { intakeRecordPath } from '../records/inspectRecord.ts';
import { refResultKey } from '../records/keys.ts';
import type { Reach } from '../workWithinReach.ts';
import { reasonOf } from './ArchiveStopped.ts';
import { archiveOutcome } from './archiveCodes.ts';
import { aggregateArchiveRecord, isMemberRecord, type MemberRecord } from './archiveRecord.ts';
import { archiveReportBlock } from './archiveReport.ts';
import { countsOf, type OpenArchive, unzipSummary } from './openArchive.ts';

/**
 * Puts the archive itself away, and writes down what was in it and what became of it. It fails only when its share has
 * gone, and then can be called again.
 */
export async function finishArchive(
  core: IntakeCore,
  originals: Originals,
  archive: OpenArchive,
  sendSummary: (recordPath: string) => void,
  reach: Pick<Reach, 'confirm'>,
): Promise<void> {
  const { zip, jobId, code, reason } = archive;
  const outcome = archiveOutcome(code);
  let recordPath: string | null = null;
  try {
    const { policy, filePath, targetDir, ref } = zip;
    const type = 'zip';
    const file = { policy, filePath, targetDir, type, archiveOutcome: outcome, ref, jobId } as const;
    const placed = archive.placed ?? (await originals.placeAndApply(file));
    if (!placed.ok) await reach.confirm();
    archive.placed = placed; // Its share may go away only after that.
    recordPath = await keepRecord(core, archive, placed);
    if (recordPath) sendSummary(recordPath);
    const placement = placed.pendingDiscard
      ? await originals.finishDiscard({
          placement: placed,
          recordPath,
          resultKey: refResultKey(ref),
          fileName: ref.file,
          ref,
          jobId,
        })
      : placed;
    if (placement.deleted) archive.placed = placement;
    const reportPath = await reportOn(core, archive, placement);
    core.jobs.update(jobId, { summary: { reportPath } });
    core.jobs.finish(jobId, outcome === 'kept' ? 'failed' : 'done', unzipSummary(archive));
  } catch (error) {
    await reach.confirm();
    core.logger.warn('[R2Service] 압축 파일 마무리 실패:', messageOf(error));
    core.jobs.finish(jobId, 'failed', { ...unzipSummary(archive), reason: reasonOf(error) });
  }
  if (code && code !== 'archive_no_pdf') core.logger.warn('[R2Service] 압축 파일을 풀지 않음:', { code, reason });
  await core.results.markProcessed(zip.ref, recordPath);
}

/** The web service asks for an archive again that nobody can open, also where inspection is off. */
async function keepRecord(core: IntakeCore, archive: OpenArchive, placement: PlacementOutcome): Promise<string | null> {
  const { zip, startedAt, code } = archive;
  const { contentCode } = zip;
  const isWanted = archive.inspected || archiveOutcome(code) === 'danger';
  if (archive.already || !contentCode || !isWanted) return null;

  const members: (MemberRecord | null)[] = [];
  for (const path of archive.memberRecords) members.push(await readRecord(path, isMemberRecord).catch(() => null));
  const record = aggregateArchiveRecord(
    {
      at: new Date(startedAt),
      source: {
        channel: zip.id ? 'order' : 'pin',
        content_code: contentCode,
        submit_id: zip.submitId,
        product_label: zip.order.product ?? '',
      },
      local: {
        file_path: placement.path,
        file_name: zip.ref.file,
        folder: zip.targetDir,
        archive_members: archive.members,
        member_records: archive.memberRecords,
        ...(zip.policy.mode !== 'keep' && { received_path: zip.filePath, placement: placementRecord(placement) }),
      },
      zipSize: archive.zipSize,
      archive: { ...countsOf(archive), code },
    },
    members,
  );
  const path = intakeRecordPath(contentCode, zip.filePath, new Date(startedAt));
  await core.withRecordLock(path, () => writeRecord(path, record));
  return path;
}

function reportOn(core: IntakeCore, archive: OpenArchive, placement: PlacementOutcome): Promise<string | null> {
  const { zip, members, pdf, memberRecords } = archive;
  const { file } = zip.ref;
  const facts = {
    ...archive,
    other: members.length - pdf,
    // The staff relies on it: what has left no record was not inspected.
    inspected: archive.inspected && (pdf === 0 || memberRecords.length > 0),
  };
  const block = archiveReportBlock(file, facts, placementItem(placement));
  const mark = placement.mode === 'keep' ? {} : { originals: originalsMark(placement) };
  return updateIntakeInspectReport(core, zip.targetDir, file, { ...block, ...mark });
}
