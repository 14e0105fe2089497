import { createHash } from 'node:crypto';
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { readRecord, writeRecord } from '../../../node/recordFile.ts';
import { localParts } from '../../../shared/intake/localTime.ts';
import { type PlacementOutcome, type PlacementRecord, placementRecord } from '../../../shared/intake/placement.ts';
import type { IntakeCore } from '../IntakeCore.ts';
import type { PrintCopyState } from '../report/printCopyItem.ts';
import type { ArchiveMember } from '../steps.ts';
import { archiveMemberRecordId, intakeInspectDir, intakeKey } from './keys.ts';

/** All that is known of the inspection of one file. It never leaves this computer as a whole. */
export interface InspectRecord {
  schema: 1;
  /** ISO time, and the name of this inspection: whoever adds something later looks whether it is still the same. */
  inspected_at: string;
  source: {
    channel: 'direct' | 'order' | 'pin';
    content_code: string | null;
    submit_id: string | null;
    product_label: string;
    /** Only of a file that was put in by hand. */
    direct?: true;
    direct_id?: string;
    /** Only of a file that comes out of an archive. */
    archive?: { content_code: string | null; member: number; zip_record: string | null };
  };
  /** Paths and names, which hold the customer's own. */
  local: {
    /** Where the received file is now; null when it was deleted. */
    file_path: string | null;
    file_name: string;
    folder: string;
    final_output: string | null;
    /** Only where originals are not simply kept. */
    received_path?: string;
    placement?: PlacementRecord;
  };
  result: object | null;
  fontfix: object | null;
  spot2cmyk: object | null;
  structurefix: object | null;
  final: { applied: string[]; exists: boolean } | null;
  print_copy: PrintCopyState;
  /** The PDF of the same name that is printed instead of this Illustrator file, as the customer named it. */
  ai_pdf_sibling?: { pdf: string };
  print_normalize?: object;
  timing: object | null;
  /** Added later by those who send it, copy it, or make outlines of it. */
  [later: string]: unknown;
}

export interface InspectedFile {
  /** Where the file was received. */
  pdfPath: string;
  fileName: string;
  targetDir: string;
  contentCode: string | null;
  submitId: string | null;
  isOrder: boolean;
  productLabel: string;
  result: object | null;
  struct?: object | null;
  fontfix?: object | null;
  spot?: object | null;
  final?: { path: string; applied: string[]; exists?: boolean } | null;
  placement?: PlacementOutcome | null;
  printCopy?: PrintCopyState;
  printNormalize?: object | null;
  timing?: object | null;
  at: Date;
  recordPath: string;
  archive?: Pick<ArchiveMember, 'contentCode' | 'index' | 'zipRecordPath'> | null;
  aiSibling?: { orig: string } | null;
  directId?: string | null;
}

/** Where the record of an inspection belongs: by a given id, else by the web service's, else by the file's path. */
export function intakeRecordPath(contentCode: string | null, pdfPath: string, at: Date, id?: string | null): string {
  const { y, mo } = localParts(at);
  const ofPath = () => createHash('sha1').update(pdfPath).digest('hex').slice(0, 16);
  const name = id || (contentCode ? intakeKey(contentCode) : ofPath());
  return join(recordsDir(), `${y}-${mo}`, `${name}.json`);
}

/** The folders of all records, or of those from that month ('YYYY-MM') on, the oldest first. */
export async function recordFolders(monthFrom = ''): Promise<string[]> {
  const names = await readdir(recordsDir()).catch(() => []);
  const months = names.filter((name) => /^\d{4}-\d\d$/.test(name) && name >= monthFrom).sort();
  return months.map((month) => join(recordsDir(), month));
}

/** Where the inspections of an archive's files are, as far as they have been inspected. */
export function memberRecordPaths(recordBase: string): Promise<string[]> {
  const start = archiveMemberRecordId({ recordBase }).slice(0, -1);
  return recentRecords((name) => name.startsWith(start) && name.endsWith('.json'));
}

/** Where the last inspection of a file is that has an id of the web service; null when there is none. */
export async function findInspectRecord(contentCode: string): Promise<string | null> {
  const own = `${intakeKey(contentCode)}.json`;
  return (await recentRecords((name) => name === own)).at(-1) ?? null;
}

/** Of this month and the last that has any. */
async function recentRecords(isWanted: (name: string) => boolean): Promise<string[]> {
  const paths: string[] = [];
  for (const folder of (await recordFolders()).slice(-2)) {
    for (const name of await readdir(folder)) if (isWanted(name)) paths.push(join(folder, name));
  }
  return paths;
}

function recordsDir(): string {
  return join(intakeInspectDir(), 'records');
}

/** In place of what is known of an earlier inspection. */
export function saveIntakeInspectRecord(core: IntakeCore, file: InspectedFile): Promise<void> {
  return core.withRecordLock(file.recordPath, async () => {
    await writeRecord(file.recordPath, inspectRecordOf(file));
  });
}

/** Null when there is none; it fails where the record is there and can't be read. */
export function readInspectRecord(core: IntakeCore, path: string): Promise<InspectRecord | null> {
  return core.withRecordLock(path, () => readRecord(path, isInspectRecord));
}

/** Adds to a record; nothing happens when there is none. */
export function changeInspectRecord(
  core: IntakeCore,
  path: string,
  change: (record: InspectRecord) => void,
): Promise<void> {
  return core.withRecordLock(path, async () => {
    const record = await readRecord(path, isInspectRecord);
    if (!record) return;
    change(record);
    await writeRecord(path, record);
  });
}

export function isInspectRecord(value: unknown): value is InspectRecord {
  const { local } = (value ?? {}) as Partial<InspectRecord>;
  return typeof local === 'object' && local !== null;
}

function inspectRecordOf(file: InspectedFile): InspectRecord {
  const { final = null, placement = null, archive, aiSibling, directId, printNormalize } = file;
  const placed = placement && placementRecord(placement);
  return {
    schema: 1,
    inspected_at: file.at.toISOString(),
    source: {
      channel: directId ? 'direct' : file.isOrder ? 'order' : 'pin',
      content_code: archive ? null : file.contentCode,
      submit_id: file.submitId,
      product_label: file.productLabel,
      ...(directId && { direct: true, direct_id: directId }),
      ...(archive && {
        archive: { content_code: archive.contentCode, member: archive.index, zip_record: archive.zipRecordPath },
      }),
    },
    local: {
      file_path: placed ? placed.path : file.pdfPath,
      file_name: file.fileName,
      folder: file.targetDir,
      final_output: final?.path ?? null,
      ...(placed && placed.mode !== 'keep' && { received_path: file.pdfPath, placement: placed }),
    },
    result: file.result,
    fontfix: withoutOutput(file.fontfix),
    spot2cmyk: withoutOutput(file.spot),
    structurefix: withoutOutput(file.struct),
    final: final && { applied: final.applied, exists: final.exists === true },
    print_copy: file.printCopy ?? 'off',
    ...(aiSibling && { ai_pdf_sibling: { pdf: aiSibling.orig } }),
    ...(printNormalize && { print_normalize: printNormalize }),
    timing: file.timing ?? null,
  };
}

/** The copy of one stage is gone once the next has read it. */
function withoutOutput(stage: object | null | undefined): object | null {
  if (!stage) return null;
  const { output: _, ...result } = stage as { output?: unknown };
  return result;
}
