import type { ImposeOverrides } from '../../../../../../../shared/impose/enginePreset.ts';
import type { ImposeJob } from '../../../../../../../shared/impose/imposeJobs.ts';
import type { ImposePreset } from '../../../../../../../shared/impose/preset.ts';

/** What a panel can change for one file. */
export type OwnKind = 'numbers' | 'trim' | 'creep';

/** What one file has of its own: null where it equals the preset, undefined as long as something is wrong. */
export type OwnValue = NonNullable<ImposeOverrides[OwnKind]> | null | undefined;

/** The job as it is now, and what it is imposed with. */
export interface JobFacts {
  readonly job: ImposeJob;
  readonly preset: ImposePreset;
  /** Folded, of a stitched book; null as long as they are not known. */
  readonly saddleSheets: number | null;
  readonly creepUnsupported: boolean;
}

/** The fields of a panel. What is typed in them outlives the elements, which are built again in each language. */
export interface OwnForm {
  build(onChange: () => void, facts: JobFacts): HTMLElement;
  /** The job has changed, or a field. */
  refresh(facts: JobFacts): void;
  valueFor(preset: ImposePreset): OwnValue;
  /** What is wrong, as the user reads it. */
  readonly errors: string;
}
