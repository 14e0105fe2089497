/** Fonts whose letters are drawings, which outline programs and printers stumble over. */
import type { StructureFixes } from '../../../../shared/intake/fixCommands.ts';
import type { IntakeFinding } from '../../../../shared/intake/inspection.ts';
import type { ProfileIssue, Type3RgbFix } from '../../../../shared/intake/spot2cmykCommand.ts';
import { approxCountText, colorText, cutPageList, namesOf, pageList, thousands } from '../text.ts';
import type { Fixes, Line, Lines } from './Fixes.ts';

/**
 * The failure record as the structure stage leaves it, without its absent case, so the helpers
 * below need no null check.
 */
type Type3Failure = NonNullable<StructureFixes['type3_failed']>;

/**
 * Reported in detail even though it is marked as a diagnosis, unlike the variant for forms, which
 * uses the diagnosis channel.
 */
export function sharedType3Fonts(finding: IntakeFinding<'type3_shared'>, fixes: Fixes): Lines {
  const pages = cutPageList(finding.pages, finding.pages_truncated);
  return { detail: [`[진단] 여러 페이지가 함께 쓰는 Type3 폰트 ${finding.fonts}개 — ${pages} — ${fate(fixes)}`] };
}

export function sharedType3InForms(finding: IntakeFinding<'type3_shared_form'>, fixes: Fixes): Lines {
  const pages = pageList(finding.pages, 6);
  return {
    diagnosis: [`[진단] Form 안에서 여러 쪽이 함께 쓰는 Type3 폰트 ${finding.fonts}개(${pages}) — ${fate(fixes)}`],
  };
}

/**
 * The functions above may use this constant although it is defined after them, because they run
 * only once the module has loaded.
 */
const fate = (fixes: Fixes) => (fixes.mended('type3_outlined') ? '선 그림으로 바꿈' : '고치지 않음');

/**
 * Two independent facts shape the text: whether the letters became outlines, and whether their
 * colours were converted. That gives four sentences, chosen by outlined here and by a null fix
 * inside the two item helpers.
 */
export function rgbLetters(finding: IntakeFinding<'type3_rgb_text'>, fixes: Fixes): Lines {
  const outlined = Boolean(fixes.mended('type3_outlined'));
  const colours = fixes.file.spot?.type3_rgb;
  // An applied conversion counts only if its stage also made it into the fixed copy. Otherwise the
  // report would promise CMYK letters in a file that still has the RGB ones.
  const fix = colours?.status === 'applied' && fixes.isIn('spot2cmyk') ? colours : null;
  const { pages, pages_truncated, count, colors = [] } = finding;
  const used = colors.map(({ rgb, uses }) => `RGB ${colorText(rgb)} ${uses}곳`).join(', ');
  // Undefined without a fix and empty when no colour pairs were recorded; both suppress the detail
  // line about the conversion.
  const changed = fix?.colors.map(({ rgb, cmyk }) => `RGB ${colorText(rgb)} → CMYK ${colorText(cmyk)}`).join(', ');
  return {
    items: [outlined ? outlinedRgbItem(count, fix) : letterRgbItem(count, fix)],
    detail: [
      `${outlined ? '선 그림 글자의 RGB' : 'Type3 RGB 글자'} ${count}곳 — ${cutPageList(pages, pages_truncated)}${used && ` · 색 ${used}`}`,
      fix && changed && `${glyphColorLabel(outlined)}(${type3RgbProfileLabel(fix)}): ${changed}`,
    ],
  };
}

/**
 * Prefers the number actually converted and falls back to the number found when the fix doesn't
 * give one. Without a fix it warns about the places found.
 */
function letterRgbItem(count: number, fix: Type3RgbFix | null): string {
  return fix
    ? `그림 폰트(Type3) 글자에 RGB 색이 쓰여 아웃라인 프로그램(프리플로우) 오류가 날 수 있어, 해당 글자 색만 CMYK로 바꿨습니다 (${fix.fixed ?? count}곳)`
    : `그림 폰트(Type3) 글자에 RGB 색이 쓰임 — 아웃라인 프로그램(프리플로우)에서 오류가 날 수 있음 (${count}곳)`;
}

function outlinedRgbItem(count: number, fix: Type3RgbFix | null): string {
  if (!fix) return `선 그림으로 바꾼 글자에 RGB 색이 남음 — CMYK로 바꾸지 못함 (${count}곳)`;
  // The letter count is a separate figure from the places found, so it goes in its own brackets
  // and is left out when it isn't a finite number.
  const letters = Number.isFinite(fix.fixed) ? `(글자 ${thousands(fix.fixed)}개)` : '';
  return `선 그림으로 바꾼 글자 중 RGB 색 ${count}곳${letters}을 CMYK로 바꿨습니다`;
}

export function glyphColorLabel(outlined: boolean): string {
  return outlined ? '글자 색 변환' : 'Type3 글자 색 변환';
}

/**
 * Partial on purpose of the type: an issue without a text here makes the label fall back to the
 * plain approximation wording.
 */
const PROFILE_ISSUES: Partial<Record<ProfileIssue, string>> = {
  missing: '선택한 출력 프로파일 파일이 없음',
  sha_mismatch: '선택한 출력 프로파일 파일이 바뀜',
  invalid: '선택한 출력 프로파일이 CMYK 출력용이 아님',
  load_failed: '출력 프로파일을 읽지 못함',
  error: '출력 프로파일 확인 실패',
};

/** By what the colours were converted. */
export function type3RgbProfileLabel({ method, profile, profile_issue, profile_selected }: Type3RgbFix): string {
  // A profile is named only if the conversion really went through ICC. An approximate conversion
  // never shows the profile as its method, even when one is given.
  if (method === 'icc' && profile) return profile;
  const issue = profile_issue && PROFILE_ISSUES[profile_issue];
  // The selected profile appears only behind an explained issue. Issue missing with "Coated"
  // selected gives "ICC 없음 — 근사 변환, 선택한 출력 프로파일 파일이 없음: Coated"; without an issue only the first
  // part stays.
  return ['ICC 없음 — 근사 변환', issue && `, ${issue}`, issue && profile_selected && `: ${profile_selected}`]
    .filter(Boolean)
    .join('');
}

/**
 * Outlining removes the warning but keeps the font inventory in detail, followed by the proof.
 * Without it, a failure appears twice: as a short reason in items and as measurements in detail.
 * The item falls back to the count of names when no dictionaries were counted.
 */
export function type3Fonts(finding: IntakeFinding<'type3_fonts'>, fixes: Fixes): Lines {
  const outlined = fixes.mended('type3_outlined');
  const failure = fixes.file.struct?.type3_failed;
  const { dicts, count, glyphs, fonts, pages, page_count } = finding;
  return {
    items: outlined
      ? []
      : [
          failure && `Type3 글꼴을 바꾸지 못했습니다(${type3FailReason(failure)})`,
          `Type3 글꼴(글자를 그림으로 넣은 글꼴) ${dicts || count}개, 글리프 ${approxCountText(glyphs)} — 폰트 보정 대상이 아닙니다(이미 파일 안에 들어 있음). 일부 출력 장비(RIP)에서 처리가 멈추거나 느려질 수 있으니 출력을 확인하세요.`,
        ],
    detail: [
      `Type3 글꼴 사전 ${dicts}개·글리프 ${glyphs}개(이름 ${count}개: ${namesOf(fonts, count)}) — ${cutPageList(pages, page_count > pages.length)}`,
      ...(outlined ? outliningProof(fixes) : [failure && failureDetail(failure)]),
    ],
  };
}

function outliningProof(fixes: Fixes): Line[] {
  // The empty object lets the destructuring stand when there is no action; pages then defaults to
  // an empty list, while the other fields are undefined and print as "?" or not at all.
  const { pages = [], shapes, forms, hidden } = fixes.mended('type3_outlined') ?? {};
  const proof = fixes.file.struct?.verify;
  const inForms = forms ? `, Form ${forms}개 안 포함` : '';
  // The comparison is quoted only if pages were compared. The limits 0.1% and 0.5 are fixed text
  // here and aren't used to judge anything, so they must be kept in step with the check that does.
  const compared = proof?.type3_pages
    ? ` — 전후 대조 ${proof.type3_pages}쪽: 차이 64 넘는 픽셀 최대 ${proof.type3_max_over_pct}%, 평균 차이 최대 ${proof.type3_max_mean}(한도 0.1%·0.5)`
    : '';
  return [
    `Type3 선 그림: ${pages.length}쪽(${pageList(pages, 12)}), 글자 모양 ${shapes ?? '?'}개${inForms}${compared}`,
    hidden && `숨은 글자(Tr 3)로 쓰인 Type3 글자 ${hidden}개는 그리지 않고 지움 — 인쇄 영향 없음`,
  ];
}

function failureDetail(failure: Type3Failure): string | null {
  const { code, bad, bad_pages = [], max_over_pct, max_mean, page } = failure;
  // Only a mismatch has measurements to show. Other failures get a line when a page is known;
  // without one they give null, since the item already states the reason.
  if (code !== 'render_mismatch') {
    return page ? `Type3 선 그림: ${page}쪽에서 ${type3FailReason(failure)} — 넣지 않음` : null;
  }
  const where = bad_pages.length ? `(${pageList(bad_pages)})` : '';
  // One missing measure hides both, on the assumption that the two are recorded together.
  const measured =
    max_over_pct === undefined ? '' : ` — 64 넘는 픽셀 최대 ${max_over_pct}%, 평균 차이 최대 ${max_mean}`;
  return `Type3 선 그림 전후 대조: 차이 ${bad ?? '?'}쪽${where}${measured} — 한도(0.1%·0.5) 넘어 넣지 않음`;
}

/**
 * Keyed by plain strings, so the compiler won't notice a missing reason; the lookup then names the
 * raw code as an unsupported structure.
 */
const WHY: Readonly<Record<string, string>> = {
  clip_mode: '글자로 잘라내는(클리핑) 부분이 있음',
  glyph_resources: '글자 모양이 쪽 리소스를 씀',
  unknown_position: '글자 위치를 계산할 수 없음',
  form_no_resources: '리소스 없는 Form 안 글자',
  form_state: '같은 Form 을 다른 글자 상태로 씀',
  form_cycle: 'Form 이 자기 자신을 부름',
  depth: 'Form 이 너무 깊이 겹침',
  pattern: '패턴 안에 Type3 가 있음',
  softmask: '투명 마스크 안에 Type3 가 있음',
  name_clash: '리소스 이름이 겹침',
  parse: '쪽 내용을 읽지 못함',
};

const WHERE: Readonly<Record<string, string>> = {
  annotation: '주석 모양',
  pattern: '패턴',
  softmask: '투명 마스크',
  acroform: '양식 기본 리소스',
  glyph: '글자 모양',
  form: 'Form',
  page: '쪽',
  other: '파일',
};

/** Why such fonts stayed as they were. */
export function type3FailReason({ code, why = '?', where = ['other'], bad }: Type3Failure): string {
  // Defaults keep incomplete records readable: an unsupported structure without a reason prints
  // "?", and a remainder without a place says "파일 안에". Codes with no case of their own end in the
  // general conversion error.
  switch (code) {
    case 'render_mismatch':
      return `전후 대조 차이 ${bad ?? '?'}쪽`;
    case 'unsupported':
      return WHY[why] ?? `지원하지 않는 구조(${why})`;
    case 'remaining':
      return `${where.map((place) => WHERE[place] ?? place).join('·')} 안에 Type3 가 남음`;
    case 'timeout':
      return '시간 초과';
    default:
      return '변환 오류';
  }
}
