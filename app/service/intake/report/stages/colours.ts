/*
 * Turns the result of the colour stage into report lines. The stage can hold two jobs, spot
 * colours and the RGB of Type3 letters, and spotItems decides which of them speak: without
 * type3_rgb just the spot colours, otherwise both, unless one ending covers the whole stage. The
 * flag included marks work that did not reach the fixed copy, and outlined selects the wording for
 * the letters. spotAppliedLabel gives the short form.
 */
import type { ColourStage } from '../../../../shared/intake/fixStages.ts';
import { glyphColorLabel, type3RgbProfileLabel } from '../findings/type3.ts';
import { inBrackets } from '../text.ts';
import { CONTINUED, NOT_IN_COPY } from './lines.ts';

const SPOTS = '별색 변환';

/** What the colour stage did: to spot colours, to letters that are drawings, or to both. */
export function spotItems(spot: ColourStage | null, included: boolean, outlined: boolean): string[] {
  if (!spot || spot.status === 'unsupported') return [];
  const letters = spot.type3_rgb;
  const { status, code, reason, spot_on = true, converted = [] } = spot;
  if (!letters) return spotOnlyItems(spot, included);

  // With spot_on false the spot colours were not asked for, so the shared endings below name the
  // letters alone.
  const what = spot_on ? `${SPOTS}·${glyphColorLabel(outlined)}` : glyphColorLabel(outlined);
  if (status === 'skipped_damaged') return [`${what}: 손상 파일이라 하지 않음`];
  if (status === 'exists') return [`${what}: 보정본이 이미 있어 다시 만들지 않음`];
  if (status === 'failed') {
    return code === 'timeout'
      ? [`${what}: 시간 초과로 중단 (보정본에 넣지 않음)`]
      : [`${what} 실패 — ${reason || '알 수 없는 오류'} (보정본에 넣지 않음)`];
  }
  // With both jobs in one stage, its status may be owed to the letters alone. With nothing
  // converted the spot part is therefore told as 'none', or a 'created' would print an empty list
  // of conversions.
  const spots = spot_on ? spotOnlyItems({ ...spot, status: converted.length ? status : 'none' }, included) : [];
  return [...spots, ...type3RgbItems(letters, included, outlined)];
}

function spotOnlyItems(spot: ColourStage, included: boolean): string[] {
  const { status, code, reason, converted = [], excluded = [], skipped = [] } = spot;
  switch (status) {
    case 'unsupported':
      return [];
    case 'skipped_damaged':
      return [`${SPOTS}: 손상 파일이라 하지 않음`];
    case 'exists':
      return [`${SPOTS}: 보정본이 이미 있어 다시 만들지 않음`];
    case 'none': {
      const left = inBrackets(skipped.map(({ name, reason }) => `${name}: ${reason}`).join(', '), ' ');
      return [`${SPOTS}: 변환 안 함 — ${reason || '변환할 별색 없음'}${left}`];
    }
    case 'created': {
      // Entries marked process_only are neither listed nor counted in the remainder.
      const made = converted.filter((each) => !each.process_only);
      const shown = made.slice(0, 4).map(({ name, cmyk }) => `${name} → CMYK(${cmyk.join('/')})`);
      // Four are shown, so six conversions end in '외 2'.
      const more = made.length > 4 ? ` 외 ${made.length - 4}` : '';
      const left = skipped.map(({ name, reason }) => `${name}(${reason})`).join(', ');
      return [
        `${SPOTS}: ${shown.join(', ')}${more}${included ? '' : NOT_IN_COPY}`,
        ...(excluded.length ? [`${CONTINUED}제외(후가공): ${excluded.join(', ')}`] : []),
        ...(left ? [`${CONTINUED}변환하지 않음: ${left}`] : []),
      ];
    }
  }
  // Reached when the stage failed: the cases above all return.
  if (code === 'timeout') return [`${SPOTS}: 시간 초과로 변환 중단 (보정본에 넣지 않음)`];
  return [`${SPOTS} 실패 — ${reason || '알 수 없는 오류'} (보정본에 넣지 않음)`];
}

function type3RgbItems(fix: NonNullable<ColourStage['type3_rgb']>, included: boolean, outlined: boolean): string[] {
  const colour = glyphColorLabel(outlined);
  // Counts letters if the text was outlined and places otherwise; an unknown count shows as '?'.
  const places = (count: number | undefined) => (outlined ? `글자 ${count ?? '?'}개` : `${count ?? '?'}곳`);
  switch (fix.status) {
    case 'applied':
      return [
        `${colour}: RGB → CMYK ${places(fix.fixed)} (${type3RgbProfileLabel(fix)})${included ? '' : NOT_IN_COPY}`,
        ...(fix.unfixed
          ? [
              `${CONTINUED}못 고친 ${outlined ? '' : '곳 '}${places(fix.unfixed)} — 안전하게 바꿀 수 없어 RGB 그대로(같은 Form 을 다른 색으로 부르는 등)`,
            ]
          : []),
      ];
    // A failure here concerns the letters alone, and the lines on spot colours still stand before
    // it. The two known codes also say that the RGB stays.
    case 'failed':
      if (fix.code === 'render_mismatch') return [`${colour}: 보정 전후 대조에서 어긋나 넣지 않음 — RGB 그대로`];
      if (fix.code === 'timeout') return [`${colour}: 시간 초과로 중단 — RGB 그대로`];
      return [`${colour} 실패 — ${fix.reason || '알 수 없는 오류'} (보정본에 넣지 않음)`];
    case 'none':
      return fix.code === 'unfixable'
        ? [`${colour}: 안전하게 바꿀 수 있는 곳 없음 — RGB 그대로`]
        : [`${colour}: 바꿀 글자 없음`];
    default:
      return []; // Only planned: the stage did not run.
  }
}

/** What the fixed copy owes to the colour stage, in a few words. */
export function spotAppliedLabel(spot: ColourStage | null, outlined: boolean): string {
  // A length of 0 or a missing stage gives a falsy entry, which the filter drops. If neither job
  // left a mark the label falls back to the spot colours, so it is not empty.
  const labels = [
    spot?.converted?.length && SPOTS,
    spot?.type3_rgb?.status === 'applied' && glyphColorLabel(outlined),
  ].filter(Boolean);
  return labels.join(' · ') || SPOTS;
}
