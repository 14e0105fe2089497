/** Without a grade it is whole, or of a kind that is not supported. */
export interface PictureState {
  grade?: 'missing' | 'partial' | 'minor' | 'unknown';
  /** From the bottom up, in per cent. */
  missing?: number;
  /** The filter that cannot be checked, and why. */
  unsupported?: string;
  reason?: string;
}

export const WHOLE: PictureState = {};

/** Some programs leave out the last line. */
const SMALLEST_LOSS = 0.5;
/** Nothing is to be seen of such a picture any more. */
const NEARLY_ALL = 95;

export function gradeOfLoss(lost: number): PictureState {
  const missing = Math.round(lost * 10) / 10;
  if (missing < SMALLEST_LOSS) return { grade: 'minor' };
  return { grade: missing >= NEARLY_ALL ? 'missing' : 'partial', missing };
}
