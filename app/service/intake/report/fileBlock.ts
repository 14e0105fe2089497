import type { ColourStage, FinalCopy, FontStage, StructureStage } from '../../../shared/intake/fixStages.ts';
import { type InspectResult, inspectLevel, type Verdict } from '../../../shared/intake/inspection.ts';
import {
  type OriginalsMark,
  originalsMark,
  type PlacementSummary,
  placementItem,
} from '../../../shared/intake/placement.ts';
import { Fixes } from './findings/Fixes.ts';
import { tellFindings } from './findings/index.ts';
import { type PrintCopyNews, printCopyItem } from './printCopyItem.ts';
import { spotAppliedLabel, spotItems } from './stages/colours.ts';
import { fontDetail, fontfixItems } from './stages/fonts.ts';
import { CONTINUED } from './stages/lines.ts';
import { structAppliedLabels, structfixItems } from './stages/structure.ts';

const LEVEL_LABEL: Readonly<Record<Verdict, string>> = {
  danger: '위험',
  caution: '주의',
  note: '참고',
  ok: '정상',
};

/** What the folder's report says of one file. */
export interface InspectReportBlock {
  level: Verdict;
  /** The file's name with its level, and a line for each thing to know. */
  lines: string[];
  /** For whoever wants to know exactly; empty, or headed by the file's name. */
  detail: string[];
  originals?: OriginalsMark;
  /** The folder gets a report for this block alone. */
  force?: true;
  /** What came of the copy with outlined text, which is made later. */
  outline?: string | string[];
  /** When the block was written, as ISO time. */
  at?: string;
}

/** What happened to a file after its inspection; null for what was not done. */
export interface FileStory {
  struct: StructureStage | null;
  fontfix: FontStage | null;
  spot: ColourStage | null;
  final: FinalCopy | null;
  printCopy: PrintCopyNews | null;
  placement: PlacementSummary | null;
  /** An Illustrator file came together with a PDF of the same name, which the customer called so. */
  aiSibling: { orig: string } | null;
}

const NOTHING_DONE: FileStory = {
  struct: null,
  fontfix: null,
  spot: null,
  final: null,
  printCopy: null,
  placement: null,
  aiSibling: null,
};

export function inspectBlock(
  fileName: string,
  result: InspectResult | null,
  story: Partial<FileStory> = {},
): InspectReportBlock {
  const { struct, fontfix, spot, final, printCopy, placement, aiSibling } = { ...NOTHING_DONE, ...story };
  const level = inspectLevel(result);
  const fixes = new Fixes({ fileName, struct, spot, final, aiSibling });
  const outlined = Boolean(fixes.mended('type3_outlined'));
  const told = result?.ok ? tellFindings(result, fixes) : { items: ['검사 실패 — 직접 확인하세요'], detail: [] };
  if (result?.ok && told.items.length === 0 && !outlined) {
    const pages = result.info.pages ?? result.info.pdfium_pages;
    told.items.push(pages === undefined ? '이상 없음' : `${pages}페이지`);
  }
  const detail = [...told.detail, ...fontDetail(fontfix?.dicts)];
  if (aiSibling?.orig) detail.push(`같은 이름의 PDF(올린 이름): ${aiSibling.orig}`);

  const items = [
    ...told.items,
    aiSibling && '같은 이름의 PDF가 있어 일러 파일은 인쇄용으로 보내지 않음',
    final && fixedCopyLine(final, struct, spot, outlined),
    ...structfixItems(struct, fixes.isIn('structfix')),
    ...fontfixItems(fontfix, fixes.isIn('fontfix')),
    ...spotItems(spot, fixes.isIn('spot2cmyk'), outlined),
    printCopy && printCopyItem(printCopy),
    placement && placementItem(placement),
  ].filter((item) => typeof item === 'string');

  return {
    level,
    lines: [blockHeading(level, fileName), ...items.map(asItem)],
    detail: detail.length ? [`■ ${fileName}`, ...detail.map((line) => `  ${line}`)] : [],
    ...(placement && { originals: originalsMark(placement) }),
    ...((placement?.ok === false || aiSibling) && { force: true }),
  };
}

export function blockHeading(level: Verdict, fileName: string): string {
  return `[${LEVEL_LABEL[level]}] ${fileName}`;
}

export function asItem(line: string): string {
  return line.startsWith(CONTINUED) ? line : `  - ${line}`;
}

function fixedCopyLine(
  { name, applied, exists }: FinalCopy,
  struct: StructureStage | null,
  spot: ColourStage | null,
  outlined: boolean,
): string {
  if (exists && applied.length === 0) return `보정본: 이미 있어 다시 만들지 않음(${name})`;
  const labels = applied.flatMap((stage) => {
    if (stage === 'structfix') return structAppliedLabels(struct);
    return stage === 'fontfix' ? '폰트 보정' : spotAppliedLabel(spot, outlined);
  });
  return `보정본: ${name}${labels.length ? ` (${labels.join(' · ')})` : ''}`;
}
