/** How far customer intake is with the received files; a snapshot of its jobs carries more than this. */
export interface JobsProgress {
  readonly active?: boolean;
  /** The batch that is being worked on. */
  readonly batch?: { readonly total?: number; readonly done?: number } | null;
  /** Only on the one snapshot sent when a batch has ended. */
  readonly batchEnded?: EndedBatch;
}

export interface EndedBatch {
  readonly id: string;
  readonly total: number;
  readonly danger: number;
  readonly failed: number;
  readonly fixedFiles: readonly unknown[];
  readonly structFiles: readonly unknown[];
}
