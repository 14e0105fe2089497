import type { FindingCode as EngineCode, Finding as EngineFinding, Inspection, PageSizes } from './inspectCommand.ts';

/** How much somebody has to look at a file, the least first. */
export const VERDICTS = ['ok', 'note', 'caution', 'danger'] as const;

export type Verdict = (typeof VERDICTS)[number];

/** Findings for information leave the verdict as it is. */
export function verdictRank(level: string): number {
  return Math.max(0, VERDICTS.indexOf(level as Verdict));
}

/** What an inspection says of a file, with what the application found out by itself. */
export type InspectResult = GoodInspection | FailedInspection;

export interface GoodInspection extends Omit<Inspection, 'verdict' | 'findings'> {
  ok: true;
  verdict: Verdict;
  findings: IntakeFinding[];
  /** The engine was ended before it had looked at everything. */
  timed_out?: true;
  order_paper?: OrderPaper;
}

/** The inspection itself went wrong; it says nothing of the file. */
export interface FailedInspection {
  ok: false;
  error?: string;
}

/** What the order says about the paper: the short side is the width. */
export interface OrderPaper {
  name: string;
  w: number;
  h: number;
  sides: 'single' | 'double' | null;
  status: 'same' | 'differ';
  bleed?: boolean;
}

interface AddedFindings {
  inspect_timeout: { level: 'caution' };
  /** The customer's folder had the very same file before. */
  same_file_in_folder: {
    level: 'caution';
    count: 1;
    earlier_name: string;
    /** Local time, 'HH:MM', and date, 'M/D'. */
    earlier_time: string | null;
    earlier_date: string | null;
    earlier_kind: 'submitted' | 'received';
    /** Where it lies, when it is not the same folder. */
    earlier_where?: 'parent' | 'reaccept';
  };
  order_paper_mismatch: {
    level: 'info' | 'caution';
    paper_name: string;
    paper_w: number;
    paper_h: number;
    sides: 'single' | 'double' | null;
    /** Of most pages that differ. */
    file_w: number;
    file_h: number;
    /** Its usual name, such as A4. */
    file_size: string;
    /** By how much the pages have to grow or shrink to fit. */
    scale_pct: number;
    ratio_differs: boolean;
    /** Only some pages differ: these, where they are known. */
    partial: boolean;
    pages: number[];
    diff_pages: number;
    total_pages: number;
  };
  /** The settings made it a note. */
  mixed_page_sizes: { level: 'info'; lowered: true } & PageSizes;
}

export type IntakeCode = EngineCode | keyof AddedFindings;

export type IntakeFinding<Code extends IntakeCode = IntakeCode> =
  | (Code extends EngineCode ? EngineFinding<Code> : never)
  | (Code extends keyof AddedFindings ? { code: Code } & AddedFindings[Code] : never);

export type FindingByCode = <Code extends IntakeCode>(code: Code) => IntakeFinding<Code> | undefined;

export function findingByCode(findings: readonly IntakeFinding[]): FindingByCode {
  const byCode = new Map<IntakeCode, IntakeFinding>(findings.map((finding) => [finding.code, finding]));
  return <Code extends IntakeCode>(code: Code) => byCode.get(code) as IntakeFinding<Code> | undefined;
}

/** A missing or strange verdict wants somebody to have a look, and so does an inspection that failed. */
export function inspectLevel(result: InspectResult | null | undefined): Verdict {
  return (result?.ok && VERDICTS.find((verdict) => verdict === result.verdict)) || 'caution';
}
