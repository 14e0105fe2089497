import { translateFailReason } from '../../../../shared/failReasons.ts';
import { SHEET_OUTDATED, type SheetNestingResult } from '../../../../shared/nest/sheetNesting.ts';
import { t } from '../../../i18nRenderer.ts';
import { folderOfToday, joinPath } from '../../../paths.ts';
import { loadRecord } from '../common/settingsWindow.ts';

/** What the user must read when a sheet could not be produced; its copies are on the list again then. */
export class SheetNotProduced extends Error {}

/** Has the sheet written as a numbered PDF into the folder of the day: answers its path. Its copies leave the list. */
export async function produceSheet(sheet: number, result: SheetNestingResult): Promise<string> {
  const options = await loadRecord('sheet_nesting_options');
  if (!options?.outputPath) throw new SheetNotProduced(t('sheetNest.outputPathNotSet'));
  const answer = await window.qk.invoke('sheet:completeNest', {
    items: result.pages[sheet]!,
    outputDir: joinPath(options.outputPath, ...folderOfToday()),
    sheetW: result.sheetW,
    sheetH: result.sheetH,
    registerMark: result.registerMark,
    whiteUnder: result.whiteUnder,
  });
  if (answer.ok) return answer.output;
  if (answer.error === SHEET_OUTDATED) throw new SheetNotProduced(t('sheetNest.outdated'));
  const error = answer.error ? translateFailReason(answer.error) : t('sheetNest.unknownError');
  throw new SheetNotProduced(t('sheetNest.pdfGenerateFailed', { error }));
}
