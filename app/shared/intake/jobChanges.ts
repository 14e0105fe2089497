/**
 * With a thousand files a snapshot of all jobs has some megabytes, and there is one every second. A page is told only
 * what has changed, and puts the same snapshot together again.
 */
import type { IntakeJob, IntakeJobSnapshot } from './intakeJobs.ts';

export interface JobChanges extends Omit<IntakeJobSnapshot, 'jobs'> {
  /** The snapshot before this one; 0 when it is the first. */
  after: number;
  changed: readonly IntakeJob[];
  dropped: readonly string[];
  /** How many jobs there are now. */
  count: number;
}

/** A job that has not changed is the same record in both. */
export function changesSince(before: IntakeJobSnapshot | null, { jobs, ...now }: IntakeJobSnapshot): JobChanges {
  const known = new Map(before?.jobs.map((job) => [job.id, job]));
  const changed = jobs.filter((job) => known.get(job.id) !== job);
  for (const { id } of jobs) known.delete(id);
  return { ...now, after: before?.seq ?? 0, changed, dropped: [...known.keys()], count: jobs.length };
}

/** A page's end. Jobs that have not changed stay the same records there too. */
export class JobSnapshots {
  readonly #jobs = new Map<string, IntakeJob>();
  #seq = 0;
  #isAsking = false;
  /** Of the last snapshot that was told of while the whole was on its way. */
  #missed = 0;

  constructor(
    /** The whole snapshot, for a page that has missed something: it may have been loaded just now. */
    private readonly ask: () => Promise<IntakeJobSnapshot | null>,
    private readonly tell: (snapshot: IntakeJobSnapshot) => void,
  ) {}

  hear({ after, changed, dropped, count, ...snapshot }: JobChanges): void {
    if (this.#isAsking || after > this.#seq) return void this.#catchUp(snapshot.seq);
    for (const id of dropped) this.#jobs.delete(id);
    for (const job of changed) this.#jobs.set(job.id, job);
    // A job that came and went between two snapshots can be known from a whole one.
    if (this.#jobs.size !== count) return void this.#catchUp(snapshot.seq);
    this.#seq = snapshot.seq;
    this.tell({ ...snapshot, jobs: [...this.#jobs.values()] });
  }

  async #catchUp(heard: number): Promise<void> {
    this.#missed = this.#isAsking ? heard : 0;
    if (this.#isAsking) return;
    this.#isAsking = true;
    const whole = await this.ask().catch(() => null); // The next change asks again.
    this.#isAsking = false;
    if (!whole) return;
    this.#jobs.clear();
    for (const job of whole.jobs) this.#jobs.set(job.id, job);
    this.#seq = whole.seq;
    this.tell(whole);
    if (this.#missed > whole.seq) await this.#catchUp(this.#missed);
  }
}
