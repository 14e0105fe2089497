/** What the report of a customer's folder is made from. */

import { readRecord, writeRecord } from '../../../node/recordFile.ts';
import type { IntakeCore } from '../IntakeCore.ts';
import type { InspectReportBlock } from '../report/fileBlock.ts';
import { inspectFolderIndexPath } from './keys.ts';
import { writeInspectReport } from './writeInspectReport.ts';

export interface FolderLines {
  folder: string;
  /** By the file's name in the folder. */
  files: Record<string, InspectReportBlock>;
  /** Of the whole folder: the size of its cover sheet. */
  notes?: string[];
  /** The shop asked the customer to send the files of this folder again. */
  reaccept?: { notice_id: number; requested_at: string | null };
  /** Names of fixed copies that count in the place of their originals, which have left the folder. */
  substitutes?: string[];
}

export async function readFolderLines(folder: string): Promise<FolderLines> {
  const lines = await readRecord(inspectFolderIndexPath(folder), isFolderLines);
  if (!lines) return { folder, files: {} };
  for (const [name, block] of Object.entries(lines.files)) lines.files[name] = presentForm(block);
  return lines;
}

/** The first versions had a single line for each file. */
function presentForm({ line, ...block }: InspectReportBlock & { line?: string }): InspectReportBlock {
  return { ...block, lines: block.lines ?? [line ?? ''], detail: block.detail ?? [] };
}

/**
 * Changes the lines and writes the report anew. Answers where it is; null when the folder has none, or when the change
 * answers that there was nothing to do. It takes the folder's lock: never call it under that lock.
 */
export function changeFolderLines(
  core: IntakeCore,
  folder: string,
  change: (lines: FolderLines) => boolean,
): Promise<string | null> {
  return core.withFolderLock(folder, async () => {
    const lines = await readFolderLines(folder);
    if (!change(lines)) return null;
    await writeRecord(inspectFolderIndexPath(folder), lines);
    return writeInspectReport(core, lines);
  });
}

/** A file that is processed again loses its lines of outline copies, unless they are to be kept. */
export function updateIntakeInspectReport(
  core: IntakeCore,
  folder: string,
  fileName: string,
  block: InspectReportBlock,
  { keepOutline = false } = {},
): Promise<string | null> {
  return changeFolderLines(core, folder, ({ files }) => {
    const outline = keepOutline && files[fileName]?.outline;
    files[fileName] = { ...block, at: new Date().toISOString(), ...(outline && { outline }) };
    return true;
  });
}

/** Of how its size was chosen; it waits there until the folder needs a report. */
export function recordIntakeDoubiraLine(core: IntakeCore, folder: string, line: string): Promise<string | null> {
  return changeFolderLines(core, folder, (lines) => {
    lines.notes = [line];
    return true;
  });
}

function isFolderLines(value: unknown): value is FolderLines {
  const { files } = (value ?? {}) as Partial<FolderLines>;
  return typeof files === 'object' && files !== null && !Array.isArray(files);
}
