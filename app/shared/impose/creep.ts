import { oneOf } from '../oneOf.ts';
import type { EngineCreep } from './imposeCommand.ts';
import { readNumber, readRecord } from './readValues.ts';

/**
 * The inner sheets of a stitched book stand out at its fore edge, and are cut narrower there: their pages move towards
 * the spine by as much.
 */
export interface Creep {
  enabled: boolean;
  /** How the thickness of a sheet is known: by its weight, or directly. */
  paper: CreepPaper;
  gsm: number;
  /** In millimetres. */
  thickness: number;
  /** How far the innermost sheet moves; null: as its thickness says. */
  manual: number | null;
}

export const CREEP_PAPERS = ['uncoated', 'coated', 'thickness'] as const;
export type CreepPaper = (typeof CREEP_PAPERS)[number];

export const CREEP_MM_PER_GSM = { uncoated: 0.00125, coated: 0.00095 } as const;
export const CREEP_GSM = 100;
export const CREEP_GSM_RANGE = [30, 500] as const;
export const CREEP_THICKNESS_MM = 0.1;
export const CREEP_THICKNESS_RANGE = [0.01, 1] as const;
export const CREEP_TOTAL_RANGE = [0.01, 20] as const;

const DEFAULT_CREEP: Creep = {
  enabled: false,
  paper: 'uncoated',
  gsm: CREEP_GSM,
  thickness: CREEP_THICKNESS_MM,
  manual: null,
};

export function normalizeCreep(raw: unknown, otherwise: Creep = DEFAULT_CREEP): Creep {
  const given = readRecord(upgradeCreep(raw));
  const manual = given['manual'] === undefined ? otherwise.manual : given['manual'];
  return {
    enabled: typeof given['enabled'] === 'boolean' ? given['enabled'] : otherwise.enabled,
    paper: oneOf(CREEP_PAPERS, given['paper'], otherwise.paper),
    gsm: readNumber(given['gsm'], otherwise.gsm, ...CREEP_GSM_RANGE),
    thickness: readNumber(given['thickness'], otherwise.thickness, ...CREEP_THICKNESS_RANGE),
    manual:
      manual === null || manual === ''
        ? null
        : readNumber(manual, CREEP_TOTAL_RANGE[0], CREEP_TOTAL_RANGE[0], CREEP_TOTAL_RANGE[1]),
  };
}

/** Records once said `mode` and `total` in place of the paper. What nobody had changed there takes today's defaults. */
export function upgradeCreep(raw: unknown): unknown {
  const { mode, total, ...rest } = readRecord(raw);
  const isFirstForm = mode !== undefined || total !== undefined || rest['thickness'] !== undefined;
  if (rest['paper'] !== undefined || !isFirstForm) return raw;
  const { enabled, thickness } = rest;
  const isUntouched =
    enabled !== true && mode !== 'total' && (thickness === undefined || thickness === CREEP_THICKNESS_MM);
  return isUntouched ? { enabled } : { ...rest, paper: 'thickness', manual: mode === 'total' ? total : null };
}

/** The preset's, with what the job changes. */
export function effectiveCreep(ofPreset: unknown, ofJob: unknown): Creep {
  const creep = normalizeCreep(ofPreset);
  return normalizeCreep({ ...creep, ...readRecord(upgradeCreep(ofJob)) }, creep);
}

/** Switched off, they are the same whatever else they say. */
export function sameCreep(one: unknown, other: unknown): boolean {
  const [a, b] = [normalizeCreep(one), normalizeCreep(other)];
  return (!a.enabled && !b.enabled) || JSON.stringify(a) === JSON.stringify(b);
}

/** Of one sheet, in millimetres. */
export function creepThickness(raw: unknown): number {
  const { paper, gsm, thickness } = normalizeCreep(raw);
  const millimetres = paper === 'thickness' ? thickness : gsm * CREEP_MM_PER_GSM[paper];
  return Math.round(millimetres * 1e6) / 1e6;
}

export interface CreepPlan {
  sheets: number;
  total: number;
  /** Of the innermost sheet, */
  max: number;
  /** and by how much each sheet moves more than the one around it. */
  step: number;
  /** From the outermost sheet on. */
  shifts: number[];
}

export function creepPlan(raw: unknown, sheetCount: number): CreepPlan | null {
  const creep = normalizeCreep(raw);
  const sheets = Math.floor(sheetCount);
  if (!creep.enabled || !(sheets >= 1)) return null;
  const total = creep.manual ?? (sheets - 1) * creepThickness(creep);
  const shifts = Array.from({ length: sheets }, (_, at) => (sheets === 1 ? 0 : (total * at) / (sheets - 1)));
  return { sheets, total, max: shifts.at(-1)!, step: sheets === 1 ? 0 : total / (sheets - 1), shifts };
}

export function creepToEngine(raw: unknown): EngineCreep {
  const creep = normalizeCreep(raw);
  const common = { enabled: creep.enabled, thickness_mm: creepThickness(creep) };
  return creep.manual === null
    ? { ...common, mode: 'thickness' }
    : { ...common, mode: 'total', total_mm: creep.manual };
}
