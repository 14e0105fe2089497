import type { WhiteUnder } from '../../../../shared/engineCommands.ts';
import { translateFailReason } from '../../../../shared/failReasons.ts';
import { SHEET_OUTDATED, type SheetNestingResult } from '../../../../shared/nest/sheetNesting.ts';
import { t } from '../../../i18nRenderer.ts';
import { folderOfToday, joinPath } from '../../../paths.ts';
import { loadRecord } from '../common/settingsWindow.ts';
import { registerMarkOf, whiteUnderOf } from './sheetSettings.ts';

export interface ProducedSheet {
  readonly pdfPath: string;
  readonly whiteUnder: WhiteUnder;
}

/** What the user must read when a sheet could not be produced; its copies are on the list again then. */
export class SheetNotProduced extends Error {}

/** Has the sheet written as a numbered PDF into the folder of the day. Its copies leave the list. */
export async function produceSheet(sheet: number, result: SheetNestingResult): Promise<ProducedSheet> {
  const options = (await loadRecord('sheet_nesting_options')) ?? {};
  if (!options.outputPath) throw new SheetNotProduced(t('sheetNest.outputPathNotSet'));
  const whiteUnder = whiteUnderOf(options);
  const answer = await window.qk.invoke('sheet:completeNest', {
    items: result.pages[sheet]!,
    outputDir: joinPath(options.outputPath, ...folderOfToday()),
    sheetW: result.sheetW,
    sheetH: result.sheetH,
    registerMark: registerMarkOf(options),
    whiteUnder,
  });
  if (answer.ok) return { pdfPath: answer.output, whiteUnder };
  if (answer.error === SHEET_OUTDATED) throw new SheetNotProduced(t('sheetNest.outdated'));
  const error = answer.error ? translateFailReason(answer.error) : t('sheetNest.unknownError');
  throw new SheetNotProduced(t('sheetNest.pdfGenerateFailed', { error }));
}
