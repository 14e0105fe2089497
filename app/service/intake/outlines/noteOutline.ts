/*
 * Puts the outcome of an outline copy in two places: the lines that a folder's report is made
 * from, and the record of the file's inspection, whose change is then sent on. Both functions edit
 * the stored data inside a callback that runs under the lock of its folder or record. A failure
 * there ends in a logged warning and isn't passed on to the caller.
 */
import { isDeepStrictEqual } from 'node:util';
import { messageOf } from '../../../shared/errors.ts';
import type { OutlineSummary } from '../../../shared/intake/outlineCopies.ts';
import { type SendChange, sendChange } from '../archives/refreshArchiveRecord.ts';
import type { IntakeCore } from '../IntakeCore.ts';
import { changeFolderLines } from '../records/folderLines.ts';
import { changeInspectRecord, type InspectRecord } from '../records/inspectRecord.ts';
import { outlineLines } from '../report/outlineLines.ts';
import type { OutlinedFile } from './OutlineQueue.ts';
import { outlineBundle } from './outlineBundle.ts';

/** In the report of the customer's folder, if it tells of the file at all. */
export async function reportOutline(
  core: IntakeCore,
  { folder, fileName }: OutlinedFile,
  summary: OutlineSummary,
): Promise<void> {
  try {
    await changeFolderLines(core, folder, ({ files }) => {
      const block = files[fileName];
      // On false, changeFolderLines neither stores the lines nor writes the report anew.
      if (!block) return false;
      const lines = outlineLines(summary);
      // No lines means that the property goes, so those of an earlier copy don't outlast it.
      if (lines.length) block.outline = lines;
      else delete block.outline;
      return true;
    });
  } catch (error) {
    core.logger.warn('[R2Service] 검사 요약(아웃라인) 기록 실패:', messageOf(error));
  }
}

/** In the record of the file's inspection, unless it has been inspected again since. The web service learns of it too. */
export async function recordOutline(
  core: IntakeCore,
  { recordPath, inspectedAt }: OutlinedFile,
  summary: OutlineSummary,
  send: SendChange,
): Promise<void> {
  if (!recordPath) return;
  let record: InspectRecord | undefined;
  try {
    await changeInspectRecord(core, recordPath, (found) => {
      const bundle = outlineBundle(summary);
      // A later inspection has another inspected_at, and this outcome doesn't belong to it. In
      // both cases `record` stays unset, so nothing is sent.
      if (found.inspected_at !== inspectedAt || isDeepStrictEqual(found['outline'], bundle)) return;
      found['outline'] = bundle;
      record = found;
    });
    // Comes after the write: if that fails, the change isn't sent.
    if (record) await sendChange(core, recordPath, record, send);
  } catch (error) {
    core.logger.warn('[R2Service] 검사 기록(아웃라인) 갱신 실패:', messageOf(error));
  }
}
