import type { QueuedList } from '../../shared/jobs.ts';

export type ListRows = Pick<QueuedList, 'queuedFolders' | 'arriving'>;
export type ListFlags = Omit<QueuedList, keyof ListRows>;

export interface ListRequest {
  /** Reads the list. When it fails there is no answer, and the screens keep what they show. */
  scan: () => Promise<ListRows>;
  flags: Partial<ListFlags> | undefined;
}

/**
 * Answers many requests for a list with few scans: one after the last request of a burst, and exactly one more for
 * all requests that come while it runs.
 */
export class MergedRefresh {
  #scan: ListRequest['scan'] = async () => ({ queuedFolders: [] });
  #flags: ListFlags = { svgConvertComplete: false, thumbsComplete: false };
  #timer?: NodeJS.Timeout;
  #scanning = false;
  #again = false;

  constructor(
    private readonly quietMs: number,
    private readonly answer: (list: QueuedList) => void,
  ) {}

  request({ scan, flags }: ListRequest): void {
    this.#scan = scan;
    this.#add(flags);
    clearTimeout(this.#timer);
    this.#timer = setTimeout(() => this.#flush(), this.quietMs);
  }

  async #flush(): Promise<void> {
    clearTimeout(this.#timer);
    if (this.#scanning) {
      this.#again = true;
      return;
    }

    this.#scanning = true;
    const flags = this.#flags;
    this.#flags = { svgConvertComplete: false, thumbsComplete: false };
    const rows = await this.#scan().catch(() => null);
    this.#scanning = false;
    if (rows) this.answer({ ...rows, ...flags });
    else this.#add(flags); // Nobody has heard of them yet.

    if (this.#again) {
      this.#again = false;
      await this.#flush();
    }
  }

  #add(flags: Partial<ListFlags> | undefined): void {
    this.#flags = {
      svgConvertComplete: this.#flags.svgConvertComplete || !!flags?.svgConvertComplete,
      thumbsComplete: this.#flags.thumbsComplete || !!flags?.thumbsComplete,
    };
  }
}
