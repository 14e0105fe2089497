/** The engine commands that mend a customer's PDF. Each writes a new one; the input stays as it is. */
export interface FixCommands {
  /** Mends what is wrong with the structure of a document and leaves every page as it looks. */
  intake_structfix: {
    payload: PdfToFix & { fixes?: StructureFix[] };
    result: FixOutcome & StructureFixes;
  };
}

export interface PdfToFix {
  input: string;
  /** Exists after the run only when its status is `created` or `partial`. */
  output: string;
  deadline_s: number;
  /** Named in the new PDF as the program that wrote it. */
  producer?: string;
}

export interface FixOutcome {
  /** `partial`: something is left that wanted a fix. */
  status: 'created' | 'partial' | 'none' | 'failed';
  /** Why there is no new PDF, for programs, */
  code?: string;
  /** and in Korean for the shop's report. */
  reason?: string;
  elapsed_ms: number;
  /** In bytes. */
  size_before: number;
  size_after?: number;
}

export const STRUCTURE_FIXES = [
  'permissions',
  'illustrator_strip',
  'orphan_page_refs',
  'cropmarks_merge',
  'hidden_layer_remove',
  'annots_flatten',
  'type3_outline',
] as const;

export type StructureFix = (typeof STRUCTURE_FIXES)[number];

/** Lists of pages count them from 1. */
export interface StructureFixes {
  /** What was asked for. */
  fixes: StructureFix[];
  actions: StructureAction[];
  verify?: StructureProof;
}

/** What was done; which of the other fields there are depends on the kind. */
export interface StructureAction {
  fix: StructureFix;
  kind: StructureActionKind;
  count: number;
  pages?: number[];
  /** How the first page is shown at the start, such as `Fit`. */
  view?: string;
  bytes?: number;
}

export type StructureActionKind = 'permissions_removed' | 'ai_private_removed' | ReferencePlace | 'orphans_dropped';

/** Where a reference to a page may stand. */
export type ReferencePlace = 'open_action' | 'name_dest' | 'dests' | 'outline' | 'annot_dest' | 'annot_p';

export interface StructureProof {
  pages: number;
  /** More than there are pages, where some are kept that belong to none. */
  page_objects: number;
  /** Pages outside the document, before and after. */
  orphans_before: number;
  orphans_left: number;
  /** How many were drawn before and after, without any difference. */
  render_pages: number;
}
