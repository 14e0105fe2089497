import { FacilityUnavailable } from '../index.ts';

/** Says in the log what this machine lacks, once for each facility. */
export class Facilities {
  readonly #said = new Set<string>();

  constructor(private readonly log: (message: string) => void) {}

  unavailable(facility: string, reason: string): FacilityUnavailable {
    const error = new FacilityUnavailable(facility, reason);
    if (!this.#said.has(facility)) this.log(error.message);
    this.#said.add(facility);
    return error;
  }
}
