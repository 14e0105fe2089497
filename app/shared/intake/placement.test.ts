/*
 * Pins the report lines that `placementItem` builds, including null for kept originals and '?' for
 * an unreadable date.
 */
import { expect, test } from 'vitest';
import { type PlacementSummary, placementItem } from './placement.ts';

test.each<[Partial<PlacementSummary>, string | null]>([
  [{ mode: 'keep' }, null],
  [
    { ok: false, code: 'busy', folderName: 'Originals' },
    "파일이 사용 중이라 'Originals' 폴더에 복사하지 못함 — 수취인 폴더에 그대로 있음",
  ],
  [{ ok: false, action: 'move_to_problem', code: 'missing' }, '옮기지 못함(missing) — 수취인 폴더에 그대로 있음'],
  [{ action: 'move_to_problem' }, "'위험' 폴더로 옮김"],
  [{ action: 'stash', keepUntil: '2026-03-05' }, '원본: 임시 보관(3/5까지)'],
  [{ action: 'stash', keepUntil: 'soon' }, '원본: 임시 보관(?까지)'],
  [{ action: 'discard', deleted: true, fromArchive: true }, '풀린 원본은 지움(압축 파일에 있음)'],
  [{ action: 'stay', note: 'final_existed' }, '기존 보정본이 있어 원본을 남김'],
])('the report says of %j: %s', (placement, line) => {
  // Each case is laid over a successful copy to the originals and names only what differs, so the
  // 'busy' case keeps that action and gets the wording of a failed copy.
  expect(placementItem({ mode: 'separate', action: 'copy_to_originals', ok: true, ...placement })).toBe(line);
});
