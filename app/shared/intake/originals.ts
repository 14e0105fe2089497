/** Where a received file ends up once intake has made what it needs of it. */
import type { CustomerIntakeSettings } from '../settings/customerIntake.ts';
import type { OriginalsPolicy } from './receivedFile.ts';

/** The policy of a file, settled when it is announced. */
export function originalsPolicy(
  settings: Pick<
    CustomerIntakeSettings,
    'originalsMode' | 'discardRetention' | 'discardRetentionDays' | 'savePath' | 'unzip'
  >,
  baseDir: string,
): OriginalsPolicy {
  // Without a save folder files lie in a hot folder, where nothing may be deleted.
  const downgraded = settings.originalsMode === 'discard' && settings.savePath.trim() === '';
  return {
    mode: downgraded ? 'keep' : settings.originalsMode,
    retention: settings.discardRetention,
    retentionDays: settings.discardRetentionDays,
    downgraded,
    baseDir,
    unzip: settings.unzip,
  };
}

export type PlacementAction =
  | 'stay'
  | 'copy_to_originals'
  | 'move_to_originals'
  | 'move_to_problem'
  /** Held for some days, then deleted. */
  | 'stash'
  /** Held until every record names its new place, then deleted. */
  | 'discard';

export interface HandledFile {
  /** Illustrator files count as 'other', and so does an archive that was not to be unpacked. */
  type: 'pdf' | 'other' | 'zip';
  fromArchive?: boolean;
  /** Inspection found it dangerous. */
  damaged?: boolean;
  /** Its fixed copy was made just now. */
  fixedNow?: boolean;
  /** It had a fixed copy before. */
  finalExisted?: boolean;
  /** Of an archive: 'kept' when the staff has to unpack it. */
  archiveOutcome?: 'extracted' | 'danger' | 'kept' | null;
}

export interface PlacementDecision {
  action: PlacementAction;
  /** The file was to go, but its fixed copy is not known to come from it. */
  note?: 'final_existed';
}

export function placementAction(
  { mode, retention }: Pick<OriginalsPolicy, 'mode' | 'retention'>,
  file: HandledFile,
): PlacementDecision {
  if (mode === 'keep') return { action: 'stay' };
  const away = { action: mode === 'separate' ? 'move_to_originals' : retention ? 'stash' : 'discard' } as const;

  if (file.type === 'zip') {
    if (file.archiveOutcome === 'danger') return { action: 'move_to_problem' };
    return file.archiveOutcome === 'extracted' ? away : { action: 'stay' };
  }
  if (file.damaged) return { action: 'move_to_problem' };
  const replaced = file.type === 'pdf' && file.fixedNow;
  // The archive is the original, so what came out of it is never kept apart.
  if (file.fromArchive) return { action: replaced ? 'discard' : 'stay' };
  if (replaced) return away;
  if (mode === 'separate') return { action: 'copy_to_originals' };
  return file.finalExisted ? { action: 'stay', note: 'final_existed' } : { action: 'stay' };
}

export type SubfolderKind = 'originals' | 'problem';

const SUBFOLDERS: Readonly<Record<SubfolderKind, Readonly<Record<'ko' | 'en' | 'ja', string>>>> = {
  originals: { ko: '원본', en: 'Originals', ja: '元データ' },
  problem: { ko: '위험', en: 'Problem', ja: '要確認' },
};

/** Whether a folder is that one, whichever language it was made in. */
export function isSubfolder(kind: SubfolderKind, name: string): boolean {
  const given = name.normalize('NFC').toLowerCase();
  return Object.values(SUBFOLDERS[kind]).some((known) => known.toLowerCase() === given);
}

/** For a new one. */
export function subdirNameFor(kind: SubfolderKind, language: string): string {
  const names: Readonly<Record<string, string>> = SUBFOLDERS[kind];
  return names[language.slice(0, 2).toLowerCase()] ?? SUBFOLDERS[kind].ko;
}
