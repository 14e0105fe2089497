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

export type StructureFix =
  | 'permissions'
  | 'illustrator_strip'
  | 'orphan_page_refs'
  | 'cropmarks_merge'
  | 'hidden_layer_remove'
  | 'annots_flatten'
  | 'type3_outline';

/** Lists of pages count them from 1. */
export interface StructureFixes {
  /** What was asked for. */
  fixes: StructureFix[];
  actions: StructureAction[];
  verify?: StructureProof;
  /** These are left out when they would change the picture; all else is done. */
  hidden_layer_failed?: { code: 'complex' | 'unbalanced' | 'render_mismatch' | 'failed'; pages?: number[] };
  annots_failed?: {
    code: 'annots_mismatch' | 'not_merged' | 'failed';
    gate?: { pages: number[]; mean: number; area_mean: number };
  };
  type3_failed?: {
    code: 'render_mismatch' | 'unsupported' | 'remaining' | 'timeout' | 'failed';
    why?: string;
    /** The page on which it could not go on, */
    page?: number;
    /** where such letters are left, */
    where?: string[];
    /** and what the pages say that came out different. */
    bad?: number;
    bad_pages?: number[];
    max_over_pct?: number;
    max_mean?: number;
  };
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
  /** Pieces of content that belonged to a layer, */
  regions?: number;
  /** objects that did, each time they are drawn, */
  dos?: number;
  /** and layers that are gone from the document's list. */
  ocgs?: number;
  /** Annotations count without the fields of forms, */
  widgets?: number;
  /** fields that are not printed go with their form, */
  dropped?: number;
  /** and what could not be drawn stays an annotation. */
  left?: number;
  /** Windows of notes to the annotations that became part of the page. */
  popups?: number;
  white_boxes?: number;
  /** Letters that became drawings, */
  glyphs?: number;
  /** how many different ones there are, */
  shapes?: number;
  /** the forms among what they stood in, */
  forms?: number;
  /** and letters that left no ink and are gone. */
  hidden?: number;
}

export type StructureActionKind =
  | 'permissions_removed'
  | 'ai_private_removed'
  | ReferencePlace
  | 'orphans_dropped'
  | 'cropmarks_merged'
  | 'hidden_layers_removed'
  | 'annots_flattened'
  | 'type3_outlined';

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
  hidden_pages?: number;
  /** Mean differences go from 0 to 255; these are the greatest of all pages. */
  annots_pages?: number;
  annots_mean?: number;
  /** Only where the annotations are. */
  annots_area_mean?: number;
  type3_pages?: number;
  /** Pixels that differ greatly, in per cent. */
  type3_max_over_pct?: number;
  type3_max_mean?: number;
}
