import type { StructureAction, StructureActionKind } from '../../../../shared/intake/fixCommands.ts';
import type { ColourStage, FinalCopy, FixStage, StructureStage } from '../../../../shared/intake/fixStages.ts';

/** What the report can say of a file: lines under its name, and lines for whoever wants to know exactly. */
export interface Lines {
  items?: readonly Line[];
  detail?: readonly Line[];
  /** The last of these: what changes nothing in print. */
  diagnosis?: readonly Line[];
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

/** What was done about the findings of a file. */
export class Fixes {
  constructor(readonly file: MendedFile) {}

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
