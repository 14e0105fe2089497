/** Where a received file was put, as the screens, the records and the folder's report tell it. */
import type { PlacementAction, PlacementDecision } from './originals.ts';
import type { OriginalsPolicy } from './receivedFile.ts';

/** What may be told to everybody: it holds no path. */
export interface PlacementSummary extends PlacementDecision {
  mode: OriginalsPolicy['mode'];
  action: PlacementAction;
  /** False: the file stayed where it was. */
  ok: boolean;
  /** Why it stayed, or why it was not deleted. */
  code?: string;
  /** The subfolder that it went to. */
  folderName?: string;
  /** The last day of its keeping, 'YYYY-MM-DD', and how many there are. */
  keepUntil?: string;
  days?: number;
  /** The last day of a file that was to be deleted at once and could not be. */
  holdUntil?: string;
  /** It still has to be deleted. */
  pendingDiscard?: true;
  deleted?: true;
  /** It was to be deleted, and stays until `holdUntil`. */
  held?: true;
  fromArchive?: true;
  /** The file is an archive. */
  zip?: true;
}

export interface PlacementOutcome extends PlacementSummary {
  /** Where the received file is now, or was last. */
  path: string;
  /** Its copy among the originals. */
  copyPath?: string;
}

export function placementSummary({ path: _, copyPath: __, ...summary }: PlacementOutcome): PlacementSummary {
  return summary;
}

export type PlacementRecord = PlacementSummary & { path: string | null; copy_path?: string };

/** For the inspection record, which never leaves this computer. */
export function placementRecord(outcome: PlacementOutcome): PlacementRecord {
  return {
    ...placementSummary(outcome),
    path: outcome.deleted ? null : outcome.path,
    ...(outcome.copyPath && { copy_path: outcome.copyPath }),
  };
}

/** What the first line of a folder's report needs to know of a placement. */
export type OriginalsMark = Pick<
  PlacementSummary,
  'mode' | 'action' | 'ok' | 'folderName' | 'days' | 'deleted' | 'held' | 'fromArchive' | 'zip'
>;

export function originalsMark(placement: PlacementSummary): OriginalsMark {
  const { mode, action, ok, folderName, days, deleted, held, fromArchive, zip } = placement;
  return {
    mode,
    action,
    ok,
    ...(folderName && { folderName }),
    ...(days && { days }),
    ...(deleted && { deleted }),
    ...(held && { held }),
    ...(fromArchive && { fromArchive }),
    ...(zip && { zip }),
  };
}

/** The placement in the block of a file's report; null when there is nothing to say. */
export function placementItem(placement: PlacementSummary): string | null {
  const { mode, action, ok, code } = placement;
  if (mode === 'keep') return null;
  const folder = placement.folderName || (action === 'move_to_problem' ? '위험' : '원본');
  if (!ok) {
    const failure = action === 'copy_to_originals' ? `'${folder}' 폴더에 복사하지 못함` : '옮기지 못함';
    const what = code === 'busy' ? `파일이 사용 중이라 ${failure}` : `${failure}(${code || '오류'})`;
    return `${what} — 수취인 폴더에 그대로 있음`;
  }
  switch (action) {
    case 'move_to_originals':
      return `원본: '${folder}' 폴더로 옮김`;
    case 'copy_to_originals':
      return `원본: '${folder}' 폴더에도 둠(복사)`;
    case 'move_to_problem':
      return `'${folder}' 폴더로 옮김`;
    case 'stash':
      return `원본: 임시 보관(${monthDay(placement.keepUntil)}까지)`;
    case 'discard':
      if (placement.held) {
        return `원본: 확인이 끝나지 않아 지우지 않고 임시 보관(${monthDay(placement.holdUntil)}까지)`;
      }
      if (!placement.deleted) return '원본: 지울 예정';
      return placement.fromArchive ? '풀린 원본은 지움(압축 파일에 있음)' : '원본: 지움';
    case 'stay':
      return placement.note === 'final_existed' ? '기존 보정본이 있어 원본을 남김' : null;
  }
}

/** "3/7" of '2026-03-07'; "?" of anything else. */
export function monthDay(date: string | undefined): string {
  const [, month, day] = /^\d{4}-(\d\d)-(\d\d)$/.exec(date ?? '') ?? [];
  return month && day ? `${Number(month)}/${Number(day)}` : '?';
}
