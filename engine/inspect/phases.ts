import type { Finding, Inspection, InspectPhase, StructureCheck } from '../../app/shared/intake/inspectCommand.ts';

/** What a phase finds out. */
export interface PhaseResult {
  findings?: readonly Finding[];
  facts?: Facts;
  /** Some of the file could not be read in this phase, though it may be sound. */
  isIncomplete?: boolean;
}

export interface Facts extends Partial<Pick<Inspection, 'page_boxes' | 'page_sizes' | 'fonts' | 'hidden_text'>> {
  pages?: number;
  structure?: Partial<StructureCheck>;
}

export type Progress = (done: number, total: number) => void;

/** Carries out the phases of an inspection one by one; one that fails does not stop the next. */
export interface Phases {
  /** Answers the value that later phases need; nothing when the phase has failed. */
  run<Value>(
    phase: InspectPhase,
    work: (onProgress: Progress) => (PhaseResult & { value?: Value }) | Promise<PhaseResult & { value?: Value }>,
  ): Promise<Value | undefined>;
  reached(stage: NonNullable<Inspection['stage']>): void;
}
