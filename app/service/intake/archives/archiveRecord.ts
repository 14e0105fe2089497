import type { NormalizedCopy } from '../../../shared/intake/copyCommands.ts';
import { aggregateOutlineBundles, type OutlineBundle } from '../outlines/outlineBundle.ts';
import { aggregateNorm } from './aggregateNorm.ts';
import { type ArchiveCode, archiveLevel, archiveOutcome } from './archiveCodes.ts';

const RANK = { ok: 0, note: 1, info: 1, caution: 2, danger: 3 } as const;
type Level = keyof typeof RANK;

/** What an inspection says of one file, as far as it counts for the archive. */
export interface MemberRecord {
  result?: { ok?: boolean; verdict?: string; findings?: readonly Finding[]; info?: InspectionInfo } | null;
  fontfix?: StageRecord | null;
  spot2cmyk?: StageRecord | null;
  structurefix?: StageRecord | null;
  final?: object | null;
  print_copy?: string;
  ai_pdf_sibling?: object;
  print_normalize?: NormalizedCopy;
  outline?: OutlineBundle;
}

export function isMemberRecord(value: unknown): value is MemberRecord {
  return typeof value === 'object' && value !== null;
}

type Fields = Readonly<Record<string, unknown>>;
type Finding = Fields & { code: string; level: string };
type StageRecord = Fields & { status?: string };

interface InspectionInfo {
  pages?: number;
  pdfium_pages?: number;
  elapsed_ms?: number;
  engine?: unknown;
}

export interface ArchiveCounts {
  pdf: number;
  other: number;
  skipped: number;
  nested: number;
  code: ArchiveCode | null;
}

export interface ArchiveFacts {
  at: Date;
  source: { channel: 'order' | 'pin'; content_code: string; submit_id: string | null; product_label: string };
  /** Never leaves this computer. */
  local: Fields;
  zipSize: number;
  archive: ArchiveCounts;
}

export type ArchiveRecord = ReturnType<typeof aggregateArchiveRecord>;

/** The one record that stands for an uploaded archive and all files in it. */
export function aggregateArchiveRecord(facts: ArchiveFacts, records: readonly (MemberRecord | null)[]) {
  const members = records.filter((record) => record?.result) as Inspected[];
  const worst = members.toSorted((a, b) => RANK[levelOf(b)] - RANK[levelOf(a)])[0];
  const engine = worst?.result.info?.engine ?? members[0]?.result.info?.engine;
  const siblings = members.filter((member) => member.ai_pdf_sibling).length;
  const norm = aggregateNorm(members.map((member) => member.print_normalize));
  const outline = aggregateOutlineBundles(members.map((member) => member.outline));
  const { archive } = facts;
  return {
    schema: 1,
    inspected_at: facts.at.toISOString(),
    source: facts.source,
    local: facts.local,
    result: {
      ok: true,
      ...judge(members, worst, archive),
      info: {
        pages: sumOf(members, 'pages'),
        pdfium_pages: sumOf(members, 'pdfium_pages'),
        file_size: facts.zipSize,
        elapsed_ms: sumOf(members, 'elapsed_ms'),
        ...(engine ? { engine } : {}),
      },
    },
    fontfix: stageToMind(members, 'fontfix'),
    spot2cmyk: stageToMind(members, 'spot2cmyk'),
    structurefix: worst?.structurefix ?? null,
    final: worst?.final ?? null,
    print_copy: aggregatePrintCopy(members.map((member) => member.print_copy)),
    ...(siblings > 0 && { ai_pdf_sibling: { count: siblings } }),
    ...(norm && { print_normalize: norm }),
    ...(outline && { outline }),
    timing: null,
    archive: { ...archive, status: archiveOutcome(archive.code) === 'extracted' ? 'done' : 'failed' },
  };
}

type Inspected = MemberRecord & { result: NonNullable<MemberRecord['result']> };

function levelOf({ result }: Inspected): Level {
  const verdict = result.verdict ?? '';
  return result.ok === true && Object.hasOwn(RANK, verdict) ? (verdict as Level) : 'caution';
}

function judge(members: readonly Inspected[], worst: Inspected | undefined, archive: ArchiveCounts) {
  const findings: Finding[] = (worst?.result.findings ?? []).map(withoutPages);
  for (const { code, level } of members.flatMap((member) => member.result.findings ?? [])) {
    if (!findings.some((finding) => finding.code === code)) findings.push({ code, level });
  }
  let verdict: Level = worst ? levelOf(worst) : 'ok';
  const add = (finding: Finding, level: Level) => {
    findings.unshift(finding);
    if (RANK[level] > RANK[verdict]) verdict = level;
  };
  if (archive.nested > 0) add({ code: 'archive_nested', level: 'caution', count: archive.nested }, 'caution');
  if (archive.code) {
    const level = archiveLevel(archive.code);
    add({ code: archive.code, level: level === 'note' ? 'info' : level }, level);
  }
  return { verdict, findings };
}

/** Page numbers don't tell of which file they are. */
function withoutPages({ pages, pages_truncated, pages_total, image_pages, ...finding }: Finding): Finding {
  if (!Array.isArray(finding['images'])) return finding as Finding;
  const images = finding['images'].map(({ pages, pages_truncated, pages_total, ...image }) => image);
  return { ...(finding as Finding), images };
}

function sumOf(members: readonly Inspected[], field: 'pages' | 'pdfium_pages' | 'elapsed_ms'): number {
  return members.reduce((sum, { result }) => sum + (result.info?.[field] ?? 0), 0);
}

/** States of a fix, the one that needs somebody's attention most first. */
const STATUS_ATTENTION = ['failed', 'partial', 'unsupported', 'none', 'skipped_damaged', 'exists', 'created'];

function stageToMind(members: readonly Inspected[], stage: 'fontfix' | 'spot2cmyk'): StageRecord | null {
  const attention = ({ status }: StageRecord) => {
    const place = STATUS_ATTENTION.indexOf(status ?? '');
    return place < 0 ? STATUS_ATTENTION.length : place;
  };
  const stages = members.map((member) => member[stage]).filter((record) => record?.status) as StageRecord[];
  return stages.toSorted((a, b) => attention(a) - attention(b))[0] ?? null;
}

/** An Illustrator file that was left out because the PDF of its name was copied comes after that copy. */
const COPIES_BY_ATTENTION = ['failed', 'skipped_danger', 'skipped_ai', 'ok', 'skipped_ai_pdf_sibling'];

export function aggregatePrintCopy(copies: readonly (string | undefined)[]): string {
  return COPIES_BY_ATTENTION.find((state) => copies.includes(state)) ?? 'off';
}
