import type { FixStage } from '../../../../../shared/intake/fixStages.ts';
import { t } from '../../../../i18nRenderer.ts';
import type { FileJobs } from './fileRows.ts';
import { inBrackets } from './ResultPiece.ts';

/** What several steps have to know of the others. */
export class MendedFile {
  constructor(readonly jobs: FileJobs) {}

  get final() {
    return this.jobs.inspect?.summary?.final ?? null;
  }

  /** All fixes are in one copy. Earlier versions made one for each. */
  get hasOneCopy(): boolean {
    const { structfix, fontfix, spot2cmyk } = this.jobs;
    return (
      Boolean(this.final) || [structfix, fontfix, spot2cmyk].some((job) => job?.summary && 'inFinal' in job.summary)
    );
  }

  /** Letters that were drawings are outlines in the fixed copy. */
  get outlined(): boolean {
    return this.hasMended('type3_outlined');
  }

  /** Whether the fixed copy has this change of its structure. */
  hasMended(kind: string): boolean {
    const { inFinal, actions = [] } = this.jobs.structfix?.summary ?? {};
    return inFinal === true && actions.some((action) => action.kind === kind);
  }

  /** Behind what a step did. */
  notInFinal(stage: FixStage): string {
    const isLeftOut = this.hasOneCopy && this.jobs[stage]?.summary?.inFinal === false;
    return isLeftOut ? inBrackets(t('intakeJobs.result.notInFinal')) : '';
  }
}

/** Behind the copy that goes on to the shop. */
export function finalTag(): string {
  return ` ${t('intakeJobs.result.finalTag')}`;
}
