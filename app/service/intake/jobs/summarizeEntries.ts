import type { IntakeResultSummary, ResultState } from '../../../shared/intake/intakeResults.ts';
import { isUnderWay, levelOf, madeFinalCopy } from '../../../shared/intake/outcomes.ts';
import { summarizeOutline } from './outlineSummary.ts';
import { type IntakeResultEntry, mainJobs } from './resultEntries.ts';
import type { ResultJobs } from './resultRecord.ts';

/** A submission in numbers. Files count once each, whatever was done to them. */
export function summarizeEntries(entries: readonly IntakeResultEntry[]): IntakeResultSummary {
  const files = entries
    .map(({ jobs }) => ({ jobs, states: mainJobs(jobs).map(({ state }) => state) }))
    .filter(({ states }) => states.length > 0);
  const states = files.flatMap((file) => file.states);
  const level = (wanted: string) =>
    files.filter(({ jobs }) => levelOf(jobs.inspect?.summary, jobs.unzip?.summary) === wanted).length;
  return {
    status: entries.length === 0 ? 'none' : statusOf(states),
    files: files.length,
    finished: files.filter((file) => !file.states.some(isUnderWay)).length,
    danger: level('danger'),
    caution: level('caution'),
    failed: files.filter((file) => file.states.includes('failed')).length,
    fixed: files.reduce((sum, { jobs }) => sum + fixedCopies(jobs), 0),
    doubira: summarizeCoverSheets(entries),
    outline: summarizeOutline(entries),
  };
}

function statusOf(states: readonly ResultState[]): 'running' | 'interrupted' | 'done' {
  if (states.some(isUnderWay)) return 'running';
  return states.includes('interrupted') ? 'interrupted' : 'done';
}

/** One copy holds all fixes; records of earlier versions have one for each. */
function fixedCopies({ inspect, structfix, fontfix, spot2cmyk }: ResultJobs): number {
  const [structure, fonts, colours] = [structfix?.summary, fontfix?.summary, spot2cmyk?.summary];
  const isOneCopy = inspect?.summary?.final || [structure, fonts, colours].some((fix) => fix && 'inFinal' in fix);
  if (isOneCopy) return madeFinalCopy(inspect?.summary) ? 1 : 0;
  return [
    structure?.status === 'created' && structure.outPath,
    fonts?.status === 'created' || fonts?.status === 'partial',
    colours?.status === 'created',
  ].filter(Boolean).length;
}

function summarizeCoverSheets(entries: readonly IntakeResultEntry[]): { done: number; total: number } | null {
  const sheets = entries.flatMap(({ jobs }) => jobs.doubira ?? []);
  const isThere = ({ state, summary }: (typeof sheets)[number]) =>
    state === 'done' || (state === 'skipped' && summary?.code === 'exists');
  return sheets.length > 0 ? { done: sheets.filter(isThere).length, total: sheets.length } : null;
}
