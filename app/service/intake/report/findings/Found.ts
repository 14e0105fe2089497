import type { StructureAction, StructureActionKind } from '../../../../shared/intake/fixCommands.ts';
import type { ColourStage, FinalCopy, FixStage, StructureStage } from '../../../../shared/intake/fixStages.ts';
import { type FindingByCode, findingByCode, type GoodInspection } from '../../../../shared/intake/inspection.ts';

/** What the report can say of a file: lines under its name, and lines for whoever wants to know exactly. */
export interface Lines {
  items?: readonly Line[];
  detail?: readonly Line[];
}

/** Whatever is no text is left out. */
export type Line = string | false | 0 | null | undefined;

export interface MendedFile {
  fileName: string;
  struct: StructureStage | null;
  spot: ColourStage | null;
  final: Pick<FinalCopy, 'applied'> | null;
  /** A PDF of the same name came with this Illustrator file. */
  aiSibling: object | null;
}

/** An inspected file, as the tellers of its findings see it. */
export class Found {
  /** The finding of that code. */
  readonly get: FindingByCode;

  constructor(
    readonly result: Pick<GoodInspection, 'findings' | 'structure'>,
    readonly file: MendedFile,
  ) {
    this.get = findingByCode(result.findings);
  }

  isIn(stage: FixStage): boolean {
    return this.file.final?.applied.includes(stage) ?? false;
  }

  /** What the structure fix did of this kind, whether the fixed copy has it or not. */
  done(kind: StructureActionKind): StructureAction | undefined {
    const { struct } = this.file;
    return struct?.status === 'created' ? struct.actions?.find((action) => action.kind === kind) : undefined;
  }

  /** The same, where the fixed copy has it. */
  mended(kind: StructureActionKind): StructureAction | undefined {
    return this.isIn('structfix') ? this.done(kind) : undefined;
  }
}
