import type { QueuedPartRow } from '../../../../shared/jobs.ts';
import { copiesIn } from '../../../../shared/nest/mostCopies.ts';
import type { NestingOptionsRecord } from '../../../../shared/settingsRecords.ts';

/** Where a file name says how many copies are wanted, as in `20250227_4224_50_1_name.pdf`. */
export interface QuantityRule {
  readonly isOn: boolean;
  readonly delimiter: string;
  /** Counted from 1. */
  readonly position: number;
}

export function quantityRuleOf(record: NestingOptionsRecord | null): QuantityRule {
  const { qtyRule, qtyDelimiter, qtyPosition } = record ?? {};
  return { isOn: qtyRule === 'auto', delimiter: qtyDelimiter || '_', position: Number(qtyPosition) || 4 };
}

/** The parts of the name without its extension. */
export function fieldsOf(fileName: string, delimiter: string): string[] {
  return fileName.replace(/\.[^.]+$/, '').split(delimiter);
}

/** How many copies of a new part are wanted: as many as were ordered, or as its file name says. */
export function firstQuantityOf({ origin, qty, file_name }: QueuedPartRow, rule: QuantityRule): number {
  if (origin === 'web' && qty > 0) return qty;
  return rule.isOn ? quantityFromFileName(file_name, rule) : 1;
}

/** 1 when the name says nothing that makes sense. */
export function quantityFromFileName(fileName: string, { delimiter, position }: QuantityRule): number {
  return copiesIn(fieldsOf(fileName, delimiter)[position - 1] ?? '');
}
