import { stat } from 'node:fs/promises';
import type { JobSummary } from '../../../shared/intake/intakeJobs.ts';
import type { PlacementOutcome } from '../../../shared/intake/placement.ts';
import type { IntakeCore } from '../IntakeCore.ts';
import { refResultKey } from '../records/keys.ts';
import type { ReceivedFile } from '../steps.ts';
import { type ArchiveCode, archiveLevel } from './archiveCodes.ts';

/** An archive from the start of its unpacking until its last file is done. */
export interface OpenArchive extends UnpackedArchive {
  readonly zip: ReceivedFile;
  readonly jobId: string;
  /** How many of its files are not done yet, and the archive itself until it is unpacked. */
  pending: number;
  /** Where the inspection records of the others are. */
  memberRecords: string[];
  /** Where the archive itself lies in the end. */
  placed?: PlacementOutcome;
}

/** What is known of it once it is unpacked, also after a restart. */
export interface UnpackedArchive {
  /** What the names of its files' inspection records begin with. */
  readonly recordBase: string;
  /** In ms since 1970. */
  readonly startedAt: number;
  readonly zipSize: number;
  /** Whether inspection was on when the unpacking started. */
  readonly inspected: boolean;
  /** The same upload was unpacked before. */
  already: boolean;
  code: ArchiveCode | null;
  reason: string;
  /** Bytes of all its files. */
  totalSize: number;
  skippedBy: Readonly<Record<string, number>>;
  /** Names of its files in the customer's folder. */
  members: string[];
  /** Names of the members that are archives themselves. */
  nested: string[];
  /** Members that are inspected. */
  pdf: number;
}

export async function openArchive(core: IntakeCore, zip: ReceivedFile, jobId: string): Promise<OpenArchive> {
  const { contentCode, ref } = zip;
  return {
    zip,
    jobId,
    recordBase: contentCode ?? `${refResultKey(ref)}_${ref.fileKey}`,
    startedAt: Date.now(),
    zipSize: await stat(zip.filePath).then(
      ({ size }) => size,
      () => 0,
    ),
    inspected: (await core.settings()).inspect,
    already: false,
    code: null,
    reason: '',
    totalSize: 0,
    skippedBy: {},
    members: [],
    nested: [],
    pdf: 0,
    pending: 1,
    memberRecords: [],
  };
}

const LONGEST_REASON = 200;

/** What the screens show of the unpacking. It names no file. */
export function unzipSummary(archive: OpenArchive): JobSummary {
  const { already, code, reason, totalSize } = archive;
  return {
    level: levelOf(archive),
    code,
    ...countsOf(archive),
    ...(already && { already }),
    ...(code === 'archive_no_space' && { totalSize }),
    ...(reason && { reason: reason.slice(0, LONGEST_REASON) }),
  };
}

export function countsOf({ members, pdf, skippedBy, nested }: OpenArchive) {
  const skipped = Object.values(skippedBy).reduce((sum, count) => sum + count, 0);
  return { pdf, other: members.length - pdf, skipped, nested: nested.length };
}

function levelOf({ already, code, nested }: OpenArchive): string {
  if (already) return 'note';
  if (code && code !== 'archive_no_pdf') return archiveLevel(code);
  return nested.length > 0 ? 'caution' : 'note';
}
