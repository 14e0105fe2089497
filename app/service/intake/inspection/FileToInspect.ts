import type { FileContent } from '../../../node/fileSha256.ts';
import type { InspectResult } from '../../../shared/intake/inspection.ts';
import type { InspectionOrder } from '../steps.ts';
import type { Reach } from '../workWithinReach.ts';
import type { Sibling } from './SiblingSearch.ts';

export interface FileToInspect extends InspectionOrder {
  jobId: string;
  /** An Illustrator file came with a PDF of its name. */
  aiSibling: Sibling | null;
  /** To be asked before something that has failed counts. */
  reach: Pick<Reach, 'confirm'>;
}

/** A file whose inspection is over, under the name that it has now. */
export interface ExaminedFile extends FileToInspect {
  result: InspectResult;
  damaged: boolean;
  /** As it was received; null when nobody looked, or could. */
  content: FileContent | null;
  /** Other files that waited when its turn came. */
  queueDepth: number;
}
