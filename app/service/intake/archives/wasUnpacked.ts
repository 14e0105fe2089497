import { join } from 'node:path';
import { readRecord } from '../../../node/recordFile.ts';
import { recordFolders } from '../records/inspectRecord.ts';
import { intakeKey } from '../records/keys.ts';
import type { ArchiveRecord } from './archiveRecord.ts';

/** Whether an archive of that id was unpacked before and seen through to its end. */
export async function wasUnpacked(contentCode: string): Promise<boolean> {
  for (const folder of (await recordFolders()).reverse()) {
    const record = await readRecord(join(folder, `${intakeKey(contentCode)}.json`), isRecord);
    if (record?.archive) return record.archive.status === 'done';
  }
  return false;
}

function isRecord(value: unknown): value is Partial<ArchiveRecord> {
  return typeof value === 'object' && value !== null;
}
