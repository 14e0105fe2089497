/** Files that can't be printed, or not whole. */
import { aiCreatorVersion } from '../../../../shared/intake/aiFormat.ts';
import type { ContentDamage } from '../../../../shared/intake/inspectCommand.ts';
import type { IntakeFinding } from '../../../../shared/intake/inspection.ts';
import { pageList, pageRanges } from '../text.ts';
import type { Fixes, Lines } from './Fixes.ts';

/**
 * The request to save again stands even if the version can't be read; only the detail line depends
 * on it.
 */
export function legacyIllustrator(finding: IntakeFinding<'ai_legacy_format'>): Lines {
  const version = aiCreatorVersion(finding.creator_version);
  return {
    items: [
      '일러 8 이하(옛 형식) 파일 — QK가 읽을 수 없습니다. 일러에서 직접 열거나 CS 이상 형식으로 다시 저장해 달라고 요청하세요',
    ],
    detail: [version && `옛 일러 형식(저장 프로그램 ${version})`],
  };
}

export function illustratorWithoutPdf(): Lines {
  return {
    items: [
      "일러 파일이 'PDF 호환 파일 만들기' 없이 저장됨 — QK가 내용을 읽을 수 없습니다. 일러에서 직접 열어 작업하거나, 고객에게 옵션을 켜고 다시 저장해 달라고 요청하세요",
    ],
  };
}

export function perhapsWithoutPdf(): Lines {
  return { items: ["일러 'PDF 호환 없음' 안내문 쪽일 수 있음 — 출력 전에 화면으로 확인하세요"] };
}

export function notPdf(finding: IntakeFinding<'not_pdf'>): Lines {
  // Tells an empty file from one that has a size but only zeros. The result is used only when the
  // finding is marked zero_filled; any other file is described as not being a PDF.
  const what = finding.size === 0 ? '0바이트' : '0으로 채워짐';
  return {
    items: [
      finding.zero_filled
        ? `파일 내용이 비어 있음(${what}) — 업로드 중 전송 실패, 고객 재업로드 필요`
        : 'PDF 파일이 아님 — 고객 재업로드 필요',
    ],
  };
}

/**
 * A failure of pdfium alone is worded more mildly, as trouble in some PDF engines, since it
 * doesn't show that the file opens nowhere.
 */
export function openFailed(finding: IntakeFinding<'open_failed'>): Lines {
  return {
    items: [
      finding.engine === 'pdfium'
        ? '일부 PDF 엔진에서 열리지 않습니다(손상). 고객에게 다시 요청하세요'
        : 'PDF를 열 수 없습니다(손상 또는 PDF가 아님). 고객에게 다시 요청하세요',
    ],
  };
}

export function encrypted(finding: IntakeFinding<'encrypted'>, fixes: Fixes): Lines {
  // A password needed for opening ends the matter before the fixes are looked at. What follows
  // concerns files that open without one and are merely restricted.
  if (finding.kind === 'open') return { items: ['암호가 걸려 열 수 없습니다. 고객에게 암호 없는 파일을 요청하세요'] };
  return {
    items: [
      fixes.mended('permissions_removed')
        ? '인쇄·편집 제한(암호 없이 열림) — 제한을 푼 보정본을 만들었습니다'
        : '편집 제한 암호가 걸려 있습니다(아웃라인·수정이 막힐 수 있음)',
    ],
  };
}

const CONTENT_DAMAGE: Readonly<Record<ContentDamage, string>> = {
  truncated: '데이터가 중간에 끊김',
  checksum: '데이터가 바뀜(체크섬 불일치)',
  undecodable: '풀 수 없음',
  corrupt: '압축 오류',
};

/**
 * The item counts all damaged pages, the detail only those whose content data is broken. Pages 3,
 * 4, 5 and 9 with content page 9 give "페이지 4개 손상(3–5, 9)" above and "1쪽: p9" below.
 */
export function damagedPages(finding: IntakeFinding<'page_load_failed'>): Lines {
  const { pages, cause, content_pages: content = [], damage = [] } = finding;
  // Any cause other than content, including none, is described as data absent from the file.
  const what = cause === 'content' ? '쪽 내용 데이터가 깨져 일부만 나오거나 빈 쪽으로 나옴' : '파일 안에 데이터 없음';
  // With no recorded kinds this is an empty text, which drops the dash as well as the names.
  const kinds = damage.map((kind) => CONTENT_DAMAGE[kind] ?? kind).join('·');
  return {
    items: [`${somePages(pages, '손상')} — ${what}. 고객에게 다시 요청하세요`],
    detail: [
      content.length > 0 &&
        `쪽 내용 데이터(압축) 손상 ${content.length}쪽: ${pageList(content, 12)}${kinds && ` — ${kinds}`}`,
    ],
  };
}

/** "7페이지 손상", "페이지 4개 손상(3–5, 9)" */
function somePages(pages: readonly number[], what: string): string {
  // The branch goes by the number of pages, not of ranges: pages 3 to 5 form one range but still
  // take the counted form.
  const which = pageRanges(pages);
  return pages.length === 1 ? `${which}페이지 ${what}` : `페이지 ${pages.length}개 ${what}(${which})`;
}

/**
 * The order within the brackets matters to whoever reads the report: qpdf's count comes first,
 * pdfium's second.
 */
export function pageCountMismatch({ qpdf, pdfium }: IntakeFinding<'page_count_mismatch'>): Lines {
  return {
    items: [
      `페이지 수 불일치(${qpdf}/${pdfium}) — 일부 페이지가 빠지거나 다르게 출력될 수 있음. 고객에게 다시 요청하세요`,
    ],
  };
}

export function cutContent(finding: IntakeFinding<'content_tail_cut'>): Lines {
  // Worded as a possessive before the cut data, hence not built with the damage helper, which puts
  // its word between the count and the ranges.
  const which = pageRanges(finding.pages);
  const where = finding.pages.length === 1 ? `${which}페이지` : `페이지 ${finding.pages.length}개(${which})`;
  return {
    items: [
      `${where} 내용 데이터 끝이 잘림 — 풀린 내용은 끝까지 온전해 그림이 같을 가능성이 높습니다. 출력해 확인하세요`,
    ],
  };
}
