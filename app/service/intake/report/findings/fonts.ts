/*
 * Turns the font findings of an inspection into lines for the folder's report. Fonts that are
 * missing or of the wrong type give both an item under the file's name and a detail line, while
 * unused fonts and Apple fonts stay out of the items. Where a list of names may grow long,
 * firstFonts cuts it at six and gives the rest as a number.
 */
import type { IntakeFinding } from '../../../../shared/intake/inspection.ts';
import { cutPageList, inBrackets, namesOf } from '../text.ts';
import type { Lines } from './Fixes.ts';

const MAX_FONT_NAMES = 6;
const SIMPLE_FORMS = ['TrueType', 'Type1', 'MMType1', 'Type3'];

interface MissingFont {
  name: string;
  forms?: readonly string[];
  identity?: boolean;
}

/** With the forms that make its embedding harder. */
function fontLabel({ name, forms, identity }: MissingFont): string {
  // An empty or absent list of forms falls back to the identity flag. TrueType alone gives the
  // bare name, while TrueType with Identity-H gives name(TrueType·Identity-H): one form beyond the
  // simple ones brings in the whole list.
  const all = forms?.length ? forms : identity ? ['Identity-H'] : [];
  return all.some((form) => !SIMPLE_FORMS.includes(form)) ? `${name}(${all.join('·')})` : name;
}

export function missingFonts(finding: IntakeFinding<'fonts_not_embedded'>): Lines {
  const fonts = finding.fonts.map(fontLabel);
  return {
    items: [`폰트 미포함 ${fonts.length}종: ${firstFonts(fonts)}`],
    detail: [`미포함 폰트 ${fonts.length}종: ${fonts.join(', ')}`],
  };
}

export function unusedFonts(finding: IntakeFinding<'unused_font_refs'>): Lines {
  const { names, count = names.length } = finding;
  const which = names.length ? `(${firstFonts(names, count)})` : '';
  return { detail: [`글자를 찍지 않는 폰트 참조 ${count}종${which} — 인쇄에 영향 없음, 보정하지 않음`] };
}

function firstFonts(names: readonly string[], count = names.length): string {
  // The rest is reckoned from count, which may be larger than the list: six names with a count of
  // 9 end in … 외 3종.
  const more = count > MAX_FONT_NAMES ? ` … 외 ${count - MAX_FONT_NAMES}종` : '';
  return names.slice(0, MAX_FONT_NAMES).join(', ') + more;
}

export function wrongFontTypes({ fonts }: IntakeFinding<'font_type_mismatch'>): Lines {
  const affected = fonts.filter((font) => font.affected > 0);
  const others = fonts.filter((font) => !(font.affected > 0));
  const names = affected.map(({ name, hidden_only }) => name + (hidden_only ? '(숨은 텍스트 전용)' : '')).join(', ');
  // Fonts can share examples, so repeats are dropped before the first three are taken.
  const examples = [...new Set(affected.flatMap((font) => font.examples ?? []))].slice(0, 3).join(' ');
  const total = affected.reduce((sum, font) => sum + font.affected, 0);
  const list = fonts.map(({ name, affected, examples = [] }) => {
    return `${name}(영향 ${affected}${examples.length ? `: ${examples.join(' ')}` : ''})`;
  });
  return {
    items: [
      affected.length > 0 &&
        `폰트 형식 오류: ${names} — Acrobat·RIP 에서 다른 글자로 표시·인쇄될 수 있음(${examples} 등 ${total}자). Acrobat 아웃라인 금지`,
      others.length > 0 &&
        `폰트 형식 불일치 ${others.length}개${affected.length ? ' 더' : ''}(현재 글자 영향 없음)${others.every((font) => font.hidden_only) ? ' (숨은 텍스트 전용)' : ''}`,
    ],
    detail: [`폰트 형식 불일치 ${fonts.length}개: ${list.join(', ')}`],
  };
}

const APPLE_FONTS = {
  apple_truetype_header: "애플 TrueType 헤더('true') 폰트",
  apple_system_fonts: "애플 시스템 폰트('.' 으로 시작하는 이름)",
} as const;

export function appleFonts(finding: IntakeFinding<keyof typeof APPLE_FONTS>): Lines {
  const { code, count, fonts, pages, page_count } = finding;
  const where = cutPageList(pages, page_count > pages.length);
  return { diagnosis: [`[진단] ${APPLE_FONTS[code]} ${count}개${inBrackets(namesOf(fonts, count))} — ${where}`] };
}
