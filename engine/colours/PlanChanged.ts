/** The work has to begin anew, since it turned out on the way what else has to be known. */
export class PlanChanged extends Error {
  /** Tells it apart from what the PDF library finds wrong with a file. */
  override readonly name = 'PlanChanged';
}

export function untilPlanHolds<Result>(work: () => Result): Result {
  for (;;) {
    try {
      return work();
    } catch (error) {
      if (!(error instanceof PlanChanged)) throw error;
    }
  }
}
