/** Copies of finished PDFs whose text is outlines: what every side has to read in the same way. */
import type { CustomerIntakeSettings } from '../settings/customerIntake.ts';
import type { CountedGlyphs, OutlinedCopy } from './copyCommands.ts';
import type { ResultProgress } from './intakeResults.ts';

/** A file with more pages gets no such copy. */
export const OUTLINE_MAX_PAGES = 1000;

/** Why pages keep their text, in groups. */
export const KEPT_KINDS = ['large', 'gate', 'blank', 'left', 'unsupported'] as const;
export type KeptKind = (typeof KEPT_KINDS)[number];

/** What may be odd about single characters. */
export const GLYPH_NOTE_KINDS = ['blank_empty', 'notdef_blank', 'notdef_drawn', 'substitute_missing'] as const;
export type GlyphNoteKind = (typeof GLYPH_NOTE_KINDS)[number];

/** The group of a reason that the engine gives. */
export function keptKind(reason: string): KeptKind {
  if (reason.startsWith('gate: page too large')) return 'large';
  if (reason.startsWith('gate') || reason.startsWith('substitute mismatch')) return 'gate';
  if (reason.startsWith('visible blank')) return 'blank';
  return reason.startsWith('left:') ? 'left' : 'unsupported';
}

type Destination = Partial<Pick<CustomerIntakeSettings, 'outlineSeparate' | 'outlinePath'>> | null | undefined;

/** Whether the copies go to a folder of their own. A record that is older than the choice says so by naming one. */
export function outlineSeparateOf(settings: Destination): boolean {
  return settings?.outlineSeparate ?? Boolean(settings?.outlinePath?.trim());
}

/** That folder; empty when each copy goes to its customer's. */
export function outlineDestOf(settings: Destination): string {
  return outlineSeparateOf(settings) ? (settings?.outlinePath?.trim() ?? '') : '';
}

/** What the outline job of a file says at its end; before, only some of it is there. Null: nobody measured it. */
export type OutlineSummary = {
  status: OutlinedCopy['status'];
  /** Why there is no copy, or `deliver_retry` and `deliver_failed` for one that did not arrive: `error` says why. */
  code: string | null;
  error: string | null;
  retry: boolean;
  gaveUp: boolean;
  /** How often its delivery was tried. */
  attempts?: number;
  /** Of the delivered copy. */
  name?: string;
  path?: string;
  /** It took the place of an earlier copy that had other pages with text. */
  replaced?: boolean;

  pages: number;
  textPages: number;
  outlined: number;
  /** Pages that keep their text, by groups, by the engine's reasons, and the first of them one by one. */
  left: number;
  keptKinds: Partial<Record<KeptKind, number>>;
  keptReasons: Record<string, number>;
  keptPages: { page: number; reason: string }[] | null;
  keptPagesTotal: number | null;
  maxPages: number | null;

  /** The fixed copy has other fonts than the customer's already. */
  substitute: boolean;
  fontSubst: { from: string; to: string; rule: string }[] | null;
  substituteMismatch: number;
  glyphNotes: Partial<Record<GlyphNoteKind, CountedGlyphs>> | null;
  glyphChecked: number | null;
  glyphFailed: number | null;
  hiresChecked: number | null;
  hiresPassed: number | null;
  skippedTr3: number | null;
  tkoverlapPages: number | null;

  /** In bytes. */
  sizeIn: number | null;
  sizeOut: number | null;
  waitMs: number | null;
  elapsedMs: number | null;
  deadlineS: number | null;
  peakMb: number | null;
  engineStartedAt: string | null;
  engineEndedAt: string | null;
  engineBuild: string | null;
  gateWorkers: GateWorkers | null;
  parallelFallback: string[] | null;
  parallelMemoryPages: number | null;
};

export type GateWorkers = Record<'n' | 'startMs' | 'availMb' | 'estMb' | 'phys' | 'cpu', number | null> & {
  why: string | null;
  rounds: (number | null)[] | null;
};

/** How the copies are getting on, for the window's header. A later one has a higher number. */
export interface OutlineStatus {
  seq: number;
  active: boolean;
  /** How many files wait. */
  queued: number;
  /** Of the engine's work on the file that is being made. */
  phase: string | null;
  progress: ResultProgress | null;
  startedAt: number | null;
  /** Whose results that file is part of, or the next one. */
  submitKey: string | null;
  /** Files of the last ended batch whose copies have pages with text. */
  batchPartial: { batchId: string; files: number; pages: number } | null;
}
