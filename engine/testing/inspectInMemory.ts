/*
 * Runs the document reader over a PDF given as bytes or as a SmallPdf. The PDF goes into a fresh
 * temporary folder and is read through an open descriptor, while each phase that the reader runs
 * adds its findings and facts to one shared result.
 */
import { closeSync, mkdtempSync, openSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Finding, InspectPhase } from '../../app/shared/intake/inspectCommand.ts';
import type { Facts, Phases } from '../inspect/phases.ts';
import { readDocument } from '../inspect/readDocument.ts';
import { steadyTime } from '../inspect/steadyTime.ts';
import { SmallPdf } from './SmallPdf.ts';

export interface Inspected {
  findings: Finding[];
  facts: Facts;
  incomplete: InspectPhase[];
}

/** What the first reader finds, without the threads of the command. */
export async function inspectInMemory(pdf: SmallPdf | Buffer, until = steadyTime() + 60_000): Promise<Inspected> {
  const folder = mkdtempSync(join(tmpdir(), 'inspect-'));
  const path = join(folder, 'file.pdf');
  writeFileSync(path, pdf instanceof SmallPdf ? pdf.bytes() : pdf);
  const file = openSync(path, 'r');
  const inspected: Inspected = { findings: [], facts: {}, incomplete: [] };
  const phases: Phases = {
    async run(phase, work) {
      const { value, findings = [], facts = {}, isIncomplete } = await work(() => undefined);
      inspected.findings.push(...findings);
      // Object.assign replaces whole keys, so `structure` is merged first: {a} from one phase and
      // {b} from the next give {a, b}, not just {b}.
      const structure = { ...inspected.facts.structure, ...facts.structure };
      Object.assign(inspected.facts, facts, { structure });
      if (isIncomplete) inspected.incomplete.push(phase);
      return value;
    },
    reached: () => undefined,
  };
  try {
    await readDocument(file, { until, deepCheckMs: 20_000 }, phases);
  } finally {
    // Closed before the folder goes, since Windows may refuse to delete an open file.
    closeSync(file);
    rmSync(folder, { recursive: true });
  }
  return inspected;
}
