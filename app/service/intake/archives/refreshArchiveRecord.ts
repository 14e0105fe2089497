import type { IntakeCore } from '../IntakeCore.ts';
import { readRecord, writeRecord } from '../records/recordFile.ts';
import { type ArchiveRecord, aggregatePrintCopy, isMemberRecord } from './archiveRecord.ts';

/**
 * Brings the print copies of an archive's files into its own record. Answers whether anything changed; nothing does while
 * the archive has none yet, which is then made from what its files say at that time.
 */
export function refreshArchiveRecord(core: IntakeCore, path: string): Promise<boolean> {
  return core.withRecordLock(path, async () => {
    const record = await readRecord(path, isArchiveRecord);
    if (!record) return false;
    const copies: (string | undefined)[] = [];
    for (const member of record.local['member_records'] as readonly string[]) {
      copies.push((await readRecord(member, isMemberRecord).catch(() => null))?.print_copy);
    }
    const print_copy = aggregatePrintCopy(copies);
    if (print_copy === record.print_copy) return false;
    await writeRecord(path, { ...record, print_copy });
    return true;
  });
}

function isArchiveRecord(value: unknown): value is ArchiveRecord {
  return Array.isArray((value as Partial<ArchiveRecord> | null)?.local?.['member_records']);
}
