import { open } from 'node:fs/promises';
import { join } from 'node:path';
import { replaceFile } from '../../../node/files.ts';
import type { IntakeCore } from '../IntakeCore.ts';
import { INSPECT_REPORT_NAME, isQkInspectReport, renderInspectReport, reportNeeded } from '../report/inspectReport.ts';
import type { FolderLines } from './folderLines.ts';

/** More than its first two lines. */
const START_BYTES = 2000;

/** Writes the whole report, if the folder needs one. A file of the customer's that has its name stays as it is. */
export async function writeInspectReport(core: IntakeCore, lines: FolderLines): Promise<string | null> {
  const { folder, files, notes, reaccept } = lines;
  if (!(reportNeeded(files) || reaccept)) return null;
  const path = join(folder, INSPECT_REPORT_NAME);
  const before = await startOf(path);
  if (before !== null && !isQkInspectReport(before)) {
    core.logger.warn('[R2Service] 같은 이름의 다른 파일이 있어 검사 요약을 쓰지 않음:', path);
    return null;
  }
  await replaceFile(path, renderInspectReport(files, new Date(), { notes, reaccept }));
  return path;
}

/** Null when there is no such file; one that can't be read may be anybody's, and fails. */
async function startOf(path: string): Promise<string | null> {
  const file = await open(path).catch((error) => {
    if (error.code === 'ENOENT') return null;
    throw error;
  });
  if (!file) return null;
  try {
    const { buffer, bytesRead } = await file.read(Buffer.alloc(START_BYTES));
    return buffer.toString('utf8', 0, bytesRead);
  } finally {
    await file.close();
  }
}
