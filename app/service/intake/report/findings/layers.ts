/** What a printer may leave out or print against the customer's will: hidden layers, printer's marks, annotations. */
import type { StructureFixes } from '../../../../shared/intake/fixCommands.ts';
import type { IntakeFinding } from '../../../../shared/intake/inspection.ts';
import { cutPageList, inBrackets, pageList } from '../text.ts';
import type { Fixes, Lines } from './Fixes.ts';

/**
 * Narrowing the finding to one code gives both functions below the fields of that finding and no
 * others.
 */
type HiddenLayers = IntakeFinding<'hidden_layer_content'>;
/**
 * Derived from the recorded failure itself, so the table that follows fails to compile as soon as
 * a new failure code has no text.
 */
type HiddenLayerFailure = NonNullable<StructureFixes['hidden_layer_failed']>['code'];

export const HIDDEN_LAYER_FAILURES: Readonly<Record<HiddenLayerFailure, string>> = {
  complex: '가시성 조건(OCMD)이 붙은 레이어',
  unbalanced: '레이어 표시 구역 짝이 맞지 않음',
  render_mismatch: '지운 뒤 인쇄 그림이 달라짐',
  failed: '보정 오류',
};

/**
 * Puts a single warning in items and the evidence in detail. The two lines about the check cannot
 * both appear: the proof needs a removal that went through, and the list of changed pages is
 * emptied when there was one.
 */
export function hiddenLayers(finding: HiddenLayers, fixes: Fixes): Lines {
  const removed = fixes.mended('hidden_layers_removed');
  const { struct } = fixes.file;
  const { count, layers, uses, pages, pages_truncated, complex } = finding;
  // The ellipsis appears only when some names are known and more layers were counted than named.
  // With count 2 and layers ['초안'] the brackets hold "초안 …"; with no names there is no ellipsis
  // either.
  const names = inBrackets(layers.join(', ') + (count > layers.length && layers.length ? ' …' : ''));
  const where = pages.length ? cutPageList(pages, pages_truncated) : '쪽 정보 없음';
  // Holds the number of pages compared, not a flag, since the detail line prints it. A count of
  // zero or a missing check drops that line.
  const proven = removed && struct?.verify?.hidden_pages;
  const changed = removed ? [] : (struct?.hidden_layer_failed?.pages ?? []);
  return {
    items: [hiddenLayerItem(finding, fixes)],
    detail: [
      `숨긴 레이어${names} — 쓰는 곳 ${uses}, ${where}${complex ? ' · 가시성 조건(OCMD) 있음' : ''}`,
      proven && `숨긴 레이어 지우기 확인 ${proven}쪽: 인쇄 모드 그림 차이 0px`,
      changed.length > 0 && `숨긴 레이어 지우기 확인에서 인쇄 그림이 다른 쪽: ${pageList(changed)} — 넣지 않음`,
    ],
  };
}

/**
 * The order of the returns decides the wording: a removal that succeeded comes first, then a file
 * held back because of its PDF sibling, and only then a reason for failure. Both bits may be
 * missing, in which case the brackets get an empty text.
 */
function hiddenLayerItem({ count, pages, complex }: HiddenLayers, fixes: Fixes): string {
  const bits = [count > 0 && `레이어 ${count}개`, pages.length > 0 && `쪽 ${pageList(pages, 6)}`].filter(Boolean);
  const head = `숨긴 레이어에 내용이 있음${inBrackets(bits.join(', '))}`;
  if (fixes.mended('hidden_layers_removed')) return `${head} — 보정본에서 지웠습니다`;
  if (fixes.file.aiSibling) return `${head} — 인쇄용으로 보내지 않아 지우지 않음`;
  // A recorded failure code outranks the finding's own complex flag. With neither, the reason
  // stays null and the sentence goes straight to the warning about output devices.
  const reason = fixes.file.struct?.hidden_layer_failed?.code ?? (complex ? 'complex' : null);
  // The fallback prints the raw code if data from a newer or older run carries one that the table
  // lacks.
  const why = reason ? `지우지 않음(${HIDDEN_LAYER_FAILURES[reason] ?? reason}). ` : '';
  return `${head} — ${why}출력 장비에 따라 인쇄될 수 있습니다`;
}

/**
 * The two lines ask different questions, mended for the item and done for the diagnosis. When done
 * holds and mended doesn't, neither line appears.
 */
export function printerMarks({ pages }: IntakeFinding<'printer_marks_layer'>, fixes: Fixes): Lines {
  const where = pageList(pages, 6) || '쪽 정보 없음';
  return {
    items: [
      fixes.mended('cropmarks_merged') &&
        '고객 재단선(Acrobat 프린터 표시 레이어)을 일반 내용으로 합쳤습니다 — 프리플로우에서 지워지지 않음',
    ],
    diagnosis: [
      !fixes.done('cropmarks_merged') &&
        `[진단] Acrobat 프린터 표시(재단선) 레이어 있음(${where}) — 프리플로우 'Remove Printer's Marks' 에서 지워질 수 있음(설정 '고객 재단선 살리기')`,
    ],
  };
}

export function printedAnnotations(finding: IntakeFinding<'print_annots'>, fixes: Fixes): Lines {
  const { struct } = fixes.file;
  const { count, subtypes, white_boxes, widgets } = finding;
  // Printed only when subtypes are known, because the detail line tests their length first.
  // Subtypes Square and FreeText with 2 white boxes give "Square·FreeText, 흰색 사각형 2".
  const kinds = subtypes.join('·') + (white_boxes ? `, 흰색 사각형 ${white_boxes}` : '');
  const widgetPages = cutPageList(finding.widget_pages, finding.widget_pages_truncated);
  // The measurements exist only where the merge was turned down by the comparison. Other failures
  // still raise the item, but without this line of figures.
  const gate = struct?.annots_failed?.gate;
  const flattened = fixes.done('annots_flattened');
  // The verify figures are read only once flattening is done, so figures left by other structure
  // fixes never pass for proof of this one.
  const proof = flattened && struct?.verify;
  // Adds up popups over the flattening actions alone. Other kinds of action, and a flattening
  // without a popup count, add 0, so the sum is a number even with no actions at all.
  const popups = (struct?.actions ?? []).reduce(
    (sum, action) => sum + (action.kind === 'annots_flattened' ? (action.popups ?? 0) : 0),
    0,
  );
  return {
    items: [...annotationItems(finding), struct?.annots_failed && '주석을 합치지 못했습니다 — 확인 필요'],
    detail: [
      count > 0 &&
        `인쇄되는 주석 ${count}개${subtypes.length ? `(${kinds})` : ''} — ${cutPageList(finding.pages, finding.pages_truncated)}`,
      widgets > 0 && `인쇄되는 양식 필드 ${widgets}개 — ${widgetPages}`,
      gate &&
        `주석 합치기 확인(${pageList(gate.pages, 6)}): 평균 차이 ${gate.mean}, 주석 영역 ${gate.area_mean} — 한도 2 초과로 넣지 않음`,
      proof?.annots_pages &&
        `주석 합치기 확인 ${proof.annots_pages}쪽: 평균 차이 ${proof.annots_mean ?? '?'}, 주석 영역 ${proof.annots_area_mean ?? '?'}(한도 2)`,
      flattened && popups > 0 && `합친 주석에 딸린 팝업 ${popups}개도 지움(인쇄되지 않는 메모 창)`,
    ],
  };
}

function annotationItems(finding: IntakeFinding<'print_annots'>): (string | false)[] {
  const { count, white_boxes, widgets } = finding;
  // A missing or zero total falls back to the length of the page list. The total is preferred
  // because the list itself may be truncated.
  const pages = finding.page_count || finding.pages.length;
  const widgetPages = finding.widget_page_count || finding.widget_pages.length;
  // The remark about covering holds only when all counted annotations are white boxes: 3 of 3 adds
  // it, 2 of 3 does not.
  const covers = white_boxes > 0 && white_boxes === count ? '. 흰색 사각형 — 내용을 가리는 용도로 보입니다' : '';
  return [
    count > 0 && `인쇄되는 주석 ${count}개(${pages}쪽) — 출력 장비 설정에 따라 주석이 빠질 수 있습니다${covers}`,
    widgets > 0 &&
      `인쇄되는 양식 필드 ${widgets}개(${widgetPages}쪽) — 출력 장비 설정에 따라 양식에 입력한 내용이 빠질 수 있습니다`,
  ];
}
