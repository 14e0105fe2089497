/** Keeps originals for some days after they have left the customer's folder. */
export interface TemporaryHolding {
  /** Moves a file into the keeping of its save folder. With 0 days it waits there to be discarded. */
  stash(file: { baseDir: string; src: string; keepDays: number }): Promise<StashResult>;
  /** Deletes a kept file now. */
  discard(path: string): Promise<{ ok: true } | { ok: false; code: string }>;
}

export type StashResult =
  | {
      ok: true;
      path: string;
      /** The last day, 'YYYY-MM-DD': the one that was asked for, or the one until which an undiscarded file stays. */
      keepUntil: string | null;
      holdUntil: string | null;
    }
  | { ok: false; code: string; error?: string };
