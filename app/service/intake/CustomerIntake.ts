import type { IntakeChannels, OutlineFolders, OutlinePathStatus, OutlineRow } from '../../shared/channels/index.ts';
import type { DirectAddResult, DirectBatchDetail, DirectBatchRow } from '../../shared/intake/directIntake.ts';
import type { IntakeJobSnapshot } from '../../shared/intake/intakeJobs.ts';
import type { IntakeResultDetail } from '../../shared/intake/intakeResults.ts';
import type { IntakeRowRef } from '../../shared/intake/orderRow.ts';
import type { OutlineStatus } from '../../shared/intake/outlineCopies.ts';
import type { RowOrderFacts } from './folders/CustomerFolders.ts';
import type { IntakeResultRow } from './jobs/ResultViews.ts';

/** The customer-intake service. */
export interface CustomerIntake {
  shutdownOutlineQueue(): void;
  flushIntakeResults(): Promise<void>;
  resolveIntakeFolderLadder(
    clientLabel: string,
    submittedAt: string,
    order: RowOrderFacts,
    options: { submitId: string | null },
  ): Promise<string[] | null>;
  addDirectIntake(paths: readonly (string | null)[], options: { confirmed: boolean }): Promise<DirectAddResult>;
  listDirectIntakes(): Promise<DirectBatchRow[]>;
  getDirectIntakeDetail(id: string): Promise<DirectBatchDetail | null>;
  directIntakeFolder(id: string): Promise<string | null>;
  /** Takes batches off the list; folders and files stay. Each id comes back in one of the lists. */
  deleteDirectIntakes(ids: readonly string[]): Promise<Record<'deleted' | 'busy' | 'missing', string[]>>;
  intakeJobSnapshot(): IntakeJobSnapshot;
  intakeOutlineStatus(): OutlineStatus | null;
  intakeOutlineRow(key: string): Promise<OutlineRow | null>;
  getIntakeResultSummaries(rows: readonly IntakeRowRef[]): Promise<IntakeResultRow[]>;
  getIntakeResultDetail(row: IntakeRowRef): Promise<IntakeResultDetail>;
  retryPrintCopyNow(): Promise<number>;
  retryImposeSendNow(): Promise<number>;
  outlineEngineSupported(): Promise<boolean>;
  checkOutlinePath(folders: OutlineFolders): Promise<OutlinePathStatus | null>;
  applyOutlineSettings(): Promise<ReturnType<IntakeChannels['intake:outline:apply']>>;
}
