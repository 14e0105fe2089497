/**
 * Where the shop's work stands still or has suffered: settings or a hot folder by their key, a database, the engine, or the
 * folder for accepted sheets or for customers' files.
 */
export type TroubleSpot =
  | HotFolderSpot
  | `${HotFolderSpot}-aside`
  | `${HotFolderSpot}-unsaved`
  | 'direct_intake'
  | 'intake_base'
  | 'intake_left'
  | 'intake_sends'
  | 'impose_presets'
  | 'impose_auto'
  | DatabaseSpot
  | `${DatabaseSpot}-replaced`
  | 'engine'
  | 'output';

type HotFolderSpot = 'hotfolder' | 'hotfolder-sticker' | 'hotfolder-sheet';

export type DatabaseSpot = 'jobs' | 'sheets';

/** Where something can be wrong with a list of parts and with the sheets that are made of them. */
export function spotsOfParts(hotFolder: HotFolderSpot, database: DatabaseSpot): TroubleSpot[] {
  return [
    hotFolder,
    `${hotFolder}-aside`,
    `${hotFolder}-unsaved`,
    database,
    `${database}-replaced`,
    'engine',
    'output',
  ];
}

export type TroubleKind =
  /** The hot folder does not exist, or its drive is away. */
  | 'folderMissing'
  | 'folderRefused'
  /** There is no room for the files that the hot folder holds. */
  | 'diskFull'
  /** Files of other types were moved out of the hot folder. */
  | 'filesAside'
  /** Files that the user had put in were not all done when the application ended: nobody else brings them again. */
  | 'directInterrupted'
  /** The application has ended so often while it worked on customers' files that it leaves them alone. */
  | 'filesGivenUp'
  /** Customers' files that never reached the folder from which they are imposed. */
  | 'sendsGivenUp'
  /** Nobody knows which folder to watch. */
  | 'settingUnreadable'
  /** Books would be imposed in another way than the shop's. */
  | 'presetsRenewed'
  /** Nobody knows whether, and where, books are waited for. */
  | 'autoLinkUnreadable'
  /** The process that takes the files in does not stay alive. */
  | 'watcherStopped'
  /** A database was damaged: a new one holds what could be saved. */
  | 'databaseReplaced'
  | 'databaseClosed'
  /** Accepted sheets wait: a share that is gone can take long to say so. */
  | 'outputSilent'
  /** Customers' files wait in the same way for the share on which they lie. */
  | 'intakeSilent'
  /** They were accepted before the application ended, and could not be saved afterwards either. */
  | 'sheetsUnsaved'
  /** Every command of the engine needs a process of its own. */
  | 'engineSlow';

/**
 * What has happened, and is found by nobody again. Whoever finds it has it kept (`KeepUntilRead`), at a spot where no
 * other kind takes its place.
 */
export const FOUND_ONCE: readonly TroubleKind[] = [
  'databaseReplaced',
  'directInterrupted',
  'filesAside',
  'filesGivenUp',
  'sendsGivenUp',
  'sheetsUnsaved',
];

export interface Trouble {
  kind: TroubleKind;
  folder?: string;
  /** By name. */
  files?: readonly string[];
  /** What it tells of, by keys: found once more after the application was killed, it counts once. */
  about?: readonly string[];
}
