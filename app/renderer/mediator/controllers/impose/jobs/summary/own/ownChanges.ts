import { effectiveCreep, sameCreep } from '../../../../../../../shared/impose/creep.ts';
import { effectiveNumbers, sameNumbers } from '../../../../../../../shared/impose/enginePreset.ts';
import type { JobFacts } from './OwnForm.ts';

/** What the switches and rows change at once. Null takes back what the file had of its own: the preset's value counts. */

export function withoutNumbers({ job, preset }: JobFacts) {
  const numbers = { ...effectiveNumbers(preset.numbers, job.overrides.numbers), enabled: false };
  return { numbers: sameNumbers(numbers, preset.numbers) ? null : numbers };
}

export function withoutCreep({ job, preset }: JobFacts) {
  const creep = { ...effectiveCreep(preset.saddle.creep, job.overrides.creep), enabled: false };
  return { creep: sameCreep(creep, preset.saddle.creep) ? null : creep };
}

export function withOtherRotation({ job, preset }: JobFacts) {
  const current = job.overrides.rotate1 ?? preset.rotate1;
  return { rotate1: current === preset.rotate1 ? !current : null };
}
