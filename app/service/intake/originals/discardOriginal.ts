import { stat } from 'node:fs/promises';
import { resolve } from 'node:path';
import { readRecord } from '../../../node/recordFile.ts';
import { type PlacementOutcome, placementRecord } from '../../../shared/intake/placement.ts';
import type { IntakeCore } from '../IntakeCore.ts';
import { changeInspectRecord, isInspectRecord } from '../records/inspectRecord.ts';
import type { TemporaryHolding } from './TemporaryHolding.ts';

export interface HeldFile {
  /** Its outcome when it was put away; it says `pendingDiscard`. */
  placement: PlacementOutcome;
  /** Its fixed copy; an archive has none. */
  finalPath?: string | null;
  /** Its inspection record, if there is one. */
  recordPath: string | null;
  resultKey: string | null;
  /** Its name in the results. */
  fileName: string;
}

/**
 * Deletes a held original, but only when its fixed copy is there and every record names its last place. Otherwise the file
 * stays in the keeping until its last day.
 */
export async function discardOriginal(
  core: IntakeCore,
  holding: TemporaryHolding,
  file: HeldFile,
): Promise<PlacementOutcome> {
  const { pendingDiscard: _, ...placement } = file.placement;
  const { path } = placement;
  const outcome: PlacementOutcome = { ...placement, ...(await tryToDiscard()) };
  if (file.recordPath) await noteInRecord(core, file.recordPath, outcome);
  return outcome;

  async function tryToDiscard(): Promise<Partial<PlacementOutcome>> {
    const doubts = await doubtsAbout(core, file);
    if (doubts[0]) {
      core.logger.warn('[R2Service] 원본 지우기 전 확인 실패 — 지우지 않고 임시 보관에 둠:', { file: path, doubts });
      return { held: true, code: doubts[0] };
    }
    const discarded = await holding.discard(path);
    if (discarded.ok) return { deleted: true };
    const { code } = discarded;
    core.logger.warn('[R2Service] 임시 보관 원본 지우기 실패 — 그대로 둠:', { file: path, code });
    return { held: true, code };
  }
}

type Doubt = 'final_empty' | 'final_missing' | 'record' | 'result_store';

async function doubtsAbout(
  core: IntakeCore,
  { placement, finalPath, recordPath, resultKey, fileName }: HeldFile,
): Promise<Doubt[]> {
  const doubts: Doubt[] = [];
  if (!placement.zip) {
    const size = finalPath
      ? await stat(finalPath).then(
          (status) => status.size,
          () => null,
        )
      : 0;
    if (size === null) doubts.push('final_missing');
    else if (size === 0) doubts.push('final_empty');
  }
  if (recordPath) {
    const record = await readRecord(recordPath, isInspectRecord).catch(() => null);
    if (!isSamePath(record?.local.placement?.path, placement.path)) doubts.push('record');
  }
  await core.results.flush();
  const results = await core.results.load(resultKey);
  if (!isSamePath(results?.files[fileName]?.path, placement.path)) doubts.push('result_store');
  return doubts;
}

async function noteInRecord(core: IntakeCore, path: string, outcome: PlacementOutcome): Promise<void> {
  try {
    const placement = placementRecord(outcome);
    await changeInspectRecord(core, path, ({ local }) => {
      Object.assign(local, { file_path: placement.path, placement });
    });
  } catch (error) {
    core.logger.warn('[R2Service] 검사 기록(원본 지움) 갱신 실패:', error);
  }
}

function isSamePath(one: string | null | undefined, other: string): boolean {
  return Boolean(one) && resolve(one!).toLowerCase() === resolve(other).toLowerCase();
}
