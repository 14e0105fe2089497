import type { DoubiraSizeSource } from './coverSheet.ts';

/** The engine commands that work on customers' files as they come in. */
export interface ReceivingCommands {
  /**
   * Lists an archive and judges whether it may be unpacked, or unpacks files of it: all of them, or none is left. Its
   * errors name no files, since they may be told to others.
   */
  intake_unzip: {
    payload:
      | { mode: 'list'; input: string }
      | {
          mode: 'extract';
          input: string;
          deadline_s: number;
          items: ArchiveItem[];
        };
    result: ArchiveListing | ArchiveExtraction;
  };
  /** Makes the sheet that separates one customer's prints from the next. */
  intake_doubira: { payload: CoverSheetOrder; result: CoverSheetMade };
}

export interface ArchiveListing {
  /** Why the archive should not be unpacked, or cannot be. */
  code?: ArchiveFault;
  /** Bytes of all that is not skipped, unpacked. */
  total_size: number;
  skipped: Partial<Record<ArchiveSkipReason, number>>;
  entries: ArchiveEntry[];
}

export interface ArchiveEntry {
  index: number;
  /** The path within the archive, with slashes; it never leads out of a folder. */
  name: string;
  /** It holds nothing for the customer's folder. */
  skip: boolean;
  /** It is an archive itself. */
  nested: boolean;
}

export interface ArchiveItem {
  /** As listed. */
  index: number;
  /** Where the file is written; nothing may be there yet. */
  out: string;
}

export interface ArchiveExtraction {
  status: 'extracted';
  bytes: number;
  elapsed_ms: number;
}

/** A failed extraction has one of them in the `code` of its result, and a short text in `reason`. */
export type ArchiveFault =
  | 'archive_encrypted'
  | 'archive_damaged'
  | 'archive_empty'
  | 'archive_suspicious'
  | 'archive_too_many'
  | 'archive_unsupported'
  | 'archive_no_space'
  | 'archive_failed';

export type ArchiveSkipReason = 'macosx' | 'appledouble' | 'system' | 'directory' | 'symlink' | 'empty_name';

export interface CoverSheetOrder {
  /** The folder's PDFs, which decide on the size. They are only read. */
  inputs: string[];
  /** The first of them, for engines that take no more. */
  input: string;
  output: string;
  title: string;
  /** Smaller, under the title. */
  subtitle: string;
  /** What the fonts lack comes from the Japanese ones beside them. */
  font_path: string;
  font_bold_path: string;
  /** Named in the PDF as the program that wrote it. */
  producer?: string;
}

export interface CoverSheetMade {
  /** There was one already; it stays as it is. */
  skipped?: true;
  page_size_pt?: [width: number, height: number];
  size_source?: DoubiraSizeSource;
}
