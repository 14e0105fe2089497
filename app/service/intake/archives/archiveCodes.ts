import type { ArchiveFault } from '../../../shared/intake/receivingCommands.ts';

/** Why an archive was not unpacked. */
export type StopCode = ArchiveFault | 'archive_engine_unsupported';

export type ArchiveCode = StopCode | 'archive_no_pdf';

const LEVELS: Readonly<Record<ArchiveCode, 'danger' | 'caution' | 'note'>> = {
  archive_encrypted: 'danger',
  archive_damaged: 'danger',
  archive_empty: 'danger',
  archive_suspicious: 'danger',
  archive_too_many: 'danger',
  // The archive may be sound: it stays where it is, and the staff unpack it themselves.
  archive_unsupported: 'caution',
  archive_no_space: 'caution',
  archive_failed: 'caution',
  archive_engine_unsupported: 'caution',
  // Unpacked, but nothing in it can be inspected.
  archive_no_pdf: 'note',
};

export function archiveLevel(code: ArchiveCode): 'danger' | 'caution' | 'note' {
  return LEVELS[code];
}

/** What is to be done with the archive itself. */
export function archiveOutcome(code: ArchiveCode | null): 'danger' | 'kept' | 'extracted' {
  const level = code && archiveLevel(code);
  if (level === 'danger') return 'danger';
  return level === 'caution' ? 'kept' : 'extracted';
}

/** The engine's word for why it stopped; one that we don't know says no more than that nothing was unpacked. */
export function stopCode(code: unknown): StopCode {
  const isKnown = typeof code === 'string' && Object.hasOwn(LEVELS, code) && code !== 'archive_no_pdf';
  return isKnown ? (code as StopCode) : 'archive_failed';
}
