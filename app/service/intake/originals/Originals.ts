import { type HandledFile, originalsPolicy, placementAction } from '../../../shared/intake/originals.ts';
import {
  originalsMark,
  type PlacementOutcome,
  placementItem,
  placementSummary,
} from '../../../shared/intake/placement.ts';
import type { IntakeFileRef, OriginalsPolicy } from '../../../shared/intake/receivedFile.ts';
import { SerialQueue } from '../../../shared/serial.ts';
import type { IntakeCore } from '../IntakeCore.ts';
import { changeFolderLines, updateIntakeInspectReport } from '../records/folderLines.ts';
import { asItem, blockHeading } from '../report/fileBlock.ts';
import type { ReceivedFile } from '../steps.ts';
import { workWithinReach } from '../workWithinReach.ts';
import { discardOriginal, type HeldFile } from './discardOriginal.ts';
import { copyIntoOriginals, moveIntoCustomerSubdir } from './putAside.ts';
import type { TemporaryHolding } from './TemporaryHolding.ts';

/** A file whose handling is over, and what came of it. */
export interface FileToPlace extends HandledFile {
  policy: OriginalsPolicy;
  filePath: string;
  targetDir: string;
  /** The name of its fixed copy. */
  finalName?: string | null;
}

/**
 * Puts received files where the shop wants them once intake has made what it needs of them. Whatever fails, the file stays
 * where it was and the caller goes on.
 */
export class Originals {
  /** Files that are neither inspected nor unpacked, one after another. */
  readonly #others = new SerialQueue();

  constructor(
    private readonly core: IntakeCore,
    private readonly holding: TemporaryHolding,
    /** Hears in which save folder a file is kept for some days now. */
    private readonly kept: (baseDir: string) => void = () => undefined,
  ) {}

  /** For a file that is announced now. It holds to the end, whatever the settings become. */
  async policy(baseDir: string): Promise<OriginalsPolicy> {
    const policy = originalsPolicy(await this.core.settings(), baseDir);
    if (policy.downgraded) {
      this.core.logger.warn('[R2Service] 원본 보관 안 함(B)인데 고객 저장 경로가 비어 있음 — 지금처럼(keep)으로 처리');
      this.core.notice('discard_needs_save_path');
    }
    return policy;
  }

  /** Puts the file away and tells its jobs where it is. */
  async placeAndApply(file: FileToPlace & { ref: IntakeFileRef; jobId?: string | null }): Promise<PlacementOutcome> {
    const outcome = await this.#place(file);
    if (outcome.path !== file.filePath) await this.core.unfinished.change(file.ref, { movedTo: outcome.path });
    this.#apply(outcome, file.ref, file.jobId);
    return outcome;
  }

  /** Deletes a held original, when `pendingDiscard` says so and everything that is left of it is safe. */
  async finishDiscard(file: HeldFile & { ref: IntakeFileRef; jobId?: string | null }): Promise<PlacementOutcome> {
    const outcome = await discardOriginal(this.core, this.holding, file);
    this.#apply(outcome, file.ref, file.jobId);
    return outcome;
  }

  /** For a received file that nothing else is done to. */
  async placeOther({
    filePath,
    targetDir,
    ref,
    policy,
  }: Pick<ReceivedFile, 'filePath' | 'targetDir' | 'ref' | 'policy'>): Promise<void> {
    if (policy.mode === 'keep') return;
    await workWithinReach(this.core, this.#others, { ref, policy }, async (reach) => {
      const outcome = await this.placeAndApply({ filePath, targetDir, ref, policy, type: 'other' });
      if (outcome.ok) return;
      await reach.confirm();
      await this.#reportFailure(targetDir, ref.file, outcome);
    });
  }

  async #place(file: FileToPlace): Promise<PlacementOutcome> {
    const { policy, filePath, targetDir, type, fromArchive, finalName } = file;
    const decision = placementAction(policy, file);
    const outcome: PlacementOutcome = {
      mode: policy.mode,
      ...decision,
      ok: true,
      path: filePath,
      ...(fromArchive && { fromArchive }),
      ...(type === 'zip' && { zip: true }),
    };
    const { action } = decision;
    try {
      // Before the file goes: a cover sheet that is made meanwhile has to count one of the two.
      if (type === 'pdf' && finalName && ['move_to_originals', 'stash', 'discard'].includes(action)) {
        await this.#registerSubstitute(targetDir, finalName);
      }
      switch (action) {
        case 'stay':
          return outcome;
        case 'copy_to_originals':
          return { ...outcome, ...(await copyIntoOriginals(this.core, filePath, targetDir)) };
        case 'move_to_originals':
          return { ...outcome, ...(await moveIntoCustomerSubdir(this.core, filePath, targetDir, 'originals')) };
        case 'move_to_problem':
          return { ...outcome, ...(await moveIntoCustomerSubdir(this.core, filePath, targetDir, 'problem')) };
        case 'stash':
        case 'discard':
          return { ...outcome, ...(await this.#hold(file, action === 'stash' ? policy.retentionDays : 0)) };
      }
    } catch (error) {
      this.core.logger.warn('[R2Service] 원본 보관 방식 배치 실패 — 그대로 둠:', { file: filePath, action, error });
      return { ...outcome, ok: false, code: 'error' };
    }
  }

  /** Without days the file waits there until it may be deleted. */
  async #hold({ policy, filePath, targetDir }: FileToPlace, keepDays: number): Promise<Partial<PlacementOutcome>> {
    const held = await this.core.withFolderLock(targetDir, () =>
      this.holding.stash({ baseDir: policy.baseDir, src: filePath, keepDays }),
    );
    if (!held.ok) {
      const { code, error } = held;
      this.core.logger.warn('[R2Service] 원본 보관 방식: 임시 보관으로 옮기지 못함 — 그대로 둠:', {
        file: filePath,
        code,
        error,
      });
      return { ok: false, code };
    }
    if (keepDays > 0) this.kept(policy.baseDir);
    return {
      path: held.path,
      ...(keepDays > 0
        ? { days: keepDays, ...(held.keepUntil && { keepUntil: held.keepUntil }) }
        : { pendingDiscard: true, ...(held.holdUntil && { holdUntil: held.holdUntil }) }),
    };
  }

  async #registerSubstitute(targetDir: string, finalName: string): Promise<void> {
    try {
      await changeFolderLines(this.core, targetDir, (lines) => {
        lines.substitutes ??= [];
        if (lines.substitutes.some((name) => name.toLowerCase() === finalName.toLowerCase())) return false;
        lines.substitutes.push(finalName);
        return true;
      });
    } catch (error) {
      this.core.logger.warn('[R2Service] 도비라 대신 셀 보정본 기록 실패:', error);
    }
  }

  /** Inspection reports on its own files; of these the staff would hear nothing else. */
  async #reportFailure(targetDir: string, fileName: string, outcome: PlacementOutcome): Promise<void> {
    try {
      await updateIntakeInspectReport(this.core, targetDir, fileName, {
        level: 'note',
        lines: [blockHeading('note', fileName), asItem(placementItem(outcome) ?? '')],
        detail: [],
        originals: originalsMark(outcome),
        force: true,
      });
    } catch (error) {
      this.core.logger.warn('[R2Service] 배치 줄 기록 실패:', error);
    }
  }

  #apply(outcome: PlacementOutcome, ref: IntakeFileRef, jobId: string | null | undefined): void {
    if (outcome.mode === 'keep') return;
    const { path } = outcome;
    this.core.jobs.update(ref.fileKey, { path, summary: { placement: placementSummary(outcome) } });
    if (jobId && jobId !== ref.fileKey) this.core.jobs.update(jobId, { path });
  }
}
