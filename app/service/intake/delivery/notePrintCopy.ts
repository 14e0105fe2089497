import { basename } from 'node:path';
import { messageOf } from '../../../shared/errors.ts';
import type { ColourStage, FixStage, FontStage, StructureStage } from '../../../shared/intake/fixStages.ts';
import type { InspectResult } from '../../../shared/intake/inspection.ts';
import { type SendChange, sendChange } from '../archives/refreshArchiveRecord.ts';
import type { IntakeCore } from '../IntakeCore.ts';
import { updateIntakeInspectReport } from '../records/folderLines.ts';
import { changeInspectRecord, type InspectRecord } from '../records/inspectRecord.ts';
import { inspectBlock } from '../report/fileBlock.ts';
import type { PrintCopyNews } from '../report/printCopyItem.ts';

/** A copy that had to wait is settled: the file's record, its report, its archive and the web service learn of it. */
export async function notePrintCopy(
  core: IntakeCore,
  recordPath: string,
  news: PrintCopyNews & { attempts: number },
  send: SendChange,
): Promise<void> {
  let record: InspectRecord | undefined;
  try {
    await changeInspectRecord(core, recordPath, (found) => {
      const { status, name = null, error = null, attempts } = news;
      found.print_copy = status;
      found['print_copy_detail'] = { name, error, attempts, at: new Date().toISOString() };
      record = found;
    });
    if (!record) return;
    await sendChange(core, recordPath, record, send);
    await reportAgain(core, record, news);
  } catch (error) {
    core.logger.warn('[R2Service] 검사 기록(인쇄용 복사) 갱신 실패:', messageOf(error));
  }
}

async function reportAgain(core: IntakeCore, record: InspectRecord, printCopy: PrintCopyNews): Promise<void> {
  const { folder, file_name, final_output: path, placement } = record.local;
  const { final, ai_pdf_sibling } = record;
  const block = inspectBlock(file_name, record.result as InspectResult | null, {
    struct: record.structurefix as StructureStage | null,
    fontfix: record.fontfix as FontStage | null,
    spot: record.spot2cmyk as ColourStage | null,
    final: final && path ? { ...final, applied: final.applied as FixStage[], name: basename(path), path } : null,
    printCopy,
    placement: placement ?? null,
    aiSibling: ai_pdf_sibling ? { orig: ai_pdf_sibling.pdf } : null,
  });
  await updateIntakeInspectReport(core, folder, file_name, block, { keepOutline: true });
}
