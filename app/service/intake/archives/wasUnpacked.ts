import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { intakeInspectDir, intakeKey } from '../records/keys.ts';
import { readRecord } from '../records/recordFile.ts';
import type { ArchiveRecord } from './archiveRecord.ts';

const recordsDir = () => join(intakeInspectDir(), 'records');

/** Whether an archive of that id was unpacked before and seen through to its end. */
export async function wasUnpacked(contentCode: string): Promise<boolean> {
  const months = (await readdir(recordsDir()).catch(() => [])).filter((name) => /^\d{4}-\d\d$/.test(name));
  for (const month of months.sort().reverse()) {
    const record = await readRecord(join(recordsDir(), month, `${intakeKey(contentCode)}.json`), isRecord);
    if (record?.archive) return record.archive.status === 'done';
  }
  return false;
}

function isRecord(value: unknown): value is Partial<ArchiveRecord> {
  return typeof value === 'object' && value !== null;
}
