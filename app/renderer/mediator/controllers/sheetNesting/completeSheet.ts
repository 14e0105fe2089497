import type { RegisterMark, WhiteUnder } from '../../../../shared/engineCommands.ts';
import { jobIdOf, type SheetNestingResult } from '../../../../shared/nest/sheetNesting.ts';
import { t } from '../../../i18nRenderer.ts';
import { joinPath } from '../../../paths.ts';
import { loadRecord } from '../common/settingsWindow.ts';
import { registerMarkOf, whiteUnderOf } from './sheetSettings.ts';

export interface ProducedSheet {
  readonly pdfPath: string;
  readonly whiteUnder: WhiteUnder;
  /** The jobs with a copy on the sheet: they are done, whatever is left of them. */
  readonly jobIds: readonly string[];
}

/** What the user must read when a sheet could not be produced; nothing has changed then. */
export class SheetNotProduced extends Error {}

/** Writes the sheet as a numbered PDF into the folder of the day, and puts it and its jobs on record. */
export async function produceSheet(sheet: number, result: SheetNestingResult): Promise<ProducedSheet> {
  const options = (await loadRecord('sheet_nesting_options')) ?? {};
  if (!options.outputPath) throw new SheetNotProduced(t('sheetNest.outputPathNotSet'));
  const whiteUnder = whiteUnderOf(options);
  const outputDir = joinPath(options.outputPath, ...folderOfToday());
  const pdfPath = await writePdf(sheet, result, outputDir, registerMarkOf(options), whiteUnder);

  await recordSheet(sheet, result, pdfPath);
  const jobIds = [...new Set(result.pages[sheet]!.map(jobIdOf).filter(Boolean))];
  await completeJobs(jobIds);
  return { pdfPath, whiteUnder, jobIds };
}

async function writePdf(
  sheet: number,
  { pages, sheetW, sheetH }: SheetNestingResult,
  outputDir: string,
  registerMark: RegisterMark,
  whiteUnder: WhiteUnder,
): Promise<string> {
  const order = { items: pages[sheet]!, outputDir, sheetW, sheetH, registerMark, whiteUnder };
  const answer = await window.qk.invoke('sheet:createNestPdf', order);
  if (answer.ok) return answer.output;
  throw new SheetNotProduced(t('sheetNest.pdfGenerateFailed', { error: answer.error || t('sheetNest.unknownError') }));
}

/** The PDF is there: a list that misses it is no reason to have it made again. */
async function recordSheet(sheet: number, { pages, sheetW, sheetH }: SheetNestingResult, outputPath: string) {
  const name = outputPath
    .split(/[\\/]/)
    .at(-1)
    ?.replace(/\.pdf$/i, '');
  await window.qk
    .invoke('db:saveNestingSheetInfo', {
      processId: `sheet_${Date.now()}`,
      sheetNumber: name || `sheet_${sheet + 1}`,
      totalParts: pages[sheet]!.length,
      totalGroups: 1,
      durationMs: 0,
      outputPath,
      binWidth: sheetW,
      binHeight: sheetH,
      productType: 'sheet',
    })
    .then(orThrow)
    .catch((error: unknown) => console.error('[Sheet nesting] The sheet was not put on record:', error));
}

/** Jobs that stay in the database by mistake come back with the next list. */
async function completeJobs(jobIds: string[]): Promise<void> {
  if (jobIds.length === 0) return;
  await window.qk
    .invoke('sheetdb:completeJobs', jobIds)
    .then(orThrow)
    .catch((error: unknown) => console.error('[Sheet nesting] The jobs were not completed:', error));
}

function orThrow(outcome: { ok: true } | { ok: false; error: string }): void {
  if (!outcome.ok) throw new Error(outcome.error);
}

function folderOfToday(): string[] {
  const now = new Date();
  return [now.getFullYear(), now.getMonth() + 1, now.getDate()].map((part) => String(part).padStart(2, '0'));
}
