import { isDeepStrictEqual } from 'node:util';
import { readRecord, writeRecord } from '../../../node/recordFile.ts';
import type { IntakeCore } from '../IntakeCore.ts';
import { aggregateOutlineBundles } from '../outlines/outlineBundle.ts';
import type { InspectRecord } from '../records/inspectRecord.ts';
import { type ArchiveRecord, aggregatePrintCopy, isMemberRecord, type MemberRecord } from './archiveRecord.ts';

/** Tells the web service of a record that has changed. Nobody waits for it. */
export type SendChange = (recordPath: string) => void;

/** For whoever has changed the record of an inspection. A file that came in an archive is told of as a part of that. */
export async function sendChange(
  core: IntakeCore,
  recordPath: string,
  { source }: InspectRecord,
  send: SendChange,
): Promise<void> {
  send(recordPath);
  const zipRecord = source.archive?.zip_record;
  if (zipRecord && (await refreshArchiveRecord(core, zipRecord))) send(zipRecord);
}

/**
 * Brings the copies of an archive's files into its own record. Answers whether anything changed; nothing does while the
 * archive has none yet, which is then made from what its files say at that time.
 */
function refreshArchiveRecord(core: IntakeCore, path: string): Promise<boolean> {
  return core.withRecordLock(path, async () => {
    const record = await readRecord(path, isArchiveRecord);
    if (!record) return false;
    const members: (MemberRecord | null)[] = [];
    for (const member of record.local['member_records'] as readonly string[]) {
      members.push(await readRecord(member, isMemberRecord).catch(() => null));
    }
    const print_copy = aggregatePrintCopy(members.map((member) => member?.print_copy));
    const outline = aggregateOutlineBundles(members.map((member) => member?.outline));
    const refreshed = { ...record, print_copy, ...(outline && { outline }) };
    if (isDeepStrictEqual(refreshed, record)) return false;
    await writeRecord(path, refreshed);
    return true;
  });
}

function isArchiveRecord(value: unknown): value is ArchiveRecord {
  return Array.isArray((value as Partial<ArchiveRecord> | null)?.local?.['member_records']);
}
