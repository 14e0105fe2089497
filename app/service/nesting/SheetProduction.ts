import { mkdir, readdir, rm, writeFile } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { whenWithinReach } from '../../node/askFolder.ts';
import { copyBeside, findCopy } from '../../node/deliverFile.ts';
import { fileExists, removeWhenFree } from '../../node/files.ts';
import type { SheetPdfOrder } from '../../shared/channels/index.ts';
import type { EnginePayload } from '../../shared/engineCommands.ts';
import { messageOf } from '../../shared/errors.ts';
import type { Payload, Responds } from '../../shared/mediator/events.ts';
import type { PackedSheet } from '../../shared/nest/sheetNesting.ts';
import { SerialQueue } from '../../shared/serial.ts';
import { Service } from '../base/Service.ts';
import { createLogger } from '../base/ServiceLogger.ts';
import { serviceRegistry } from '../base/ServiceRegistry.ts';
import { tellWhenLate } from '../base/tellWhenLate.ts';
import type { AcceptedSheet } from '../database/SheetDBService.ts';
import { EngineEnded } from '../engine/EngineEnded.ts';
import { runEngine } from '../engine/runEngine.ts';
import { workFolderPath } from '../settings/workFolders.ts';
import { withPartNames } from './pdfFailure.ts';
import { writeToDisk } from './sheetDelivery.ts';
import { tryAfterStart } from './tryAfterStart.ts';

const ENGINE_LIMIT_MS = 300_000;

const log = createLogger('SheetProduction');

/**
 * Produces the packed sheets that the user accepts: a numbered PDF in the output folder and a row in the list of
 * sheets. What was begun when the application ended is finished at the next start.
 */
export class SheetProduction extends Service implements Responds<'DatabaseOpened'> {
  readonly #queue = new SerialQueue();

  override async start(): Promise<void> {
    const accepted = this.#jobs.acceptedSheets();
    if (accepted.length === 0) await rm(madeFolder(), { recursive: true, force: true });
    // Nobody has to wait for them: their copies are off the list already.
    for (const sheet of accepted) void this.#finishEarlier(sheet);
  }

  async respondToDatabaseOpened({ spot }: Payload<'DatabaseOpened'>): Promise<void> {
    if (spot === 'sheets') await this.start();
  }

  /** Answers the path of the PDF. */
  produce(sheet: PackedSheet): Promise<string> {
    const accepted = this.#jobs.acceptSheet(`sheet_${Date.now()}`, sheet);
    this.#refreshList();
    return this.#finish(accepted).catch(async (error: unknown) => {
      await this.#giveUp(accepted, error);
      const parts = accepted.sheet.items.map((item) => [join(item.folder, item.file), item.originalName] as const);
      throw new Error(withPartNames(messageOf(error), parts), { cause: error });
    });
  }

  async #finishEarlier(accepted: AcceptedSheet): Promise<void> {
    const { outputDir: folder, items } = accepted.sheet;
    const finish = async () => {
      if (await fileExists(outMark(madePdf(accepted)))) await whenWithinReach(folder);
      await this.#finish(accepted);
    };
    try {
      await tellWhenLate(this.mediator, 'output', folder, tryAfterStart(finish));
    } catch (error) {
      await this.#giveUp(accepted, error, async () => {
        const files = [...new Set(items.map(({ originalName }) => originalName))];
        const trouble = { kind: 'sheetsUnsaved', folder, files, about: [accepted.processId] } as const;
        await this.mediator.request('KeepUntilRead', { spot: 'hotfolder-sheet-unsaved', trouble });
      });
    }
  }

  #finish(accepted: AcceptedSheet): Promise<string> {
    return this.#queue.run(async () => {
      const path = await this.#deliver(accepted, madePdf(accepted));
      recordSheet(accepted, path);
      try {
        this.#jobs.finishSheet(accepted);
        await removeWhenFree(madePdf(accepted));
      } catch (error) {
        // The sheet is out, and its copies must not come back to the list: the next start goes on here.
        log.error(`${accepted.processId} still counts as accepted: ${messageOf(error)}`);
      }
      return path;
    });
  }

  /** Its copies are back on the list, and whoever has to hear of it does so before. */
  async #giveUp(accepted: AcceptedSheet, error: unknown, tell = async () => {}): Promise<void> {
    log.error(`${accepted.processId} was not produced: ${messageOf(error)}`);
    if (error instanceof EngineEnded && error.onPurpose) return; // The next start goes on with it.
    await tell();
    this.#jobs.giveUpSheet(accepted);
    this.#refreshList();
    await removeWhenFree(madePdf(accepted));
  }

  /** The PDF is made elsewhere: other programs may watch the output folder. */
  async #deliver({ processId, sheet }: AcceptedSheet, made: string): Promise<string> {
    const { outputDir } = sheet;
    await tellWhenLate(this.mediator, 'output', outputDir, mkdir(outputDir, { recursive: true }));
    const wasMade = await fileExists(made);
    if (!wasMade)
      await runEngine({ payload: sheetPdfCommand(sheet, made), label: 'SheetPDF', timeout: ENGINE_LIMIT_MS });
    const part = join(outputDir, `incoming.${processId}.part`);
    return tellWhenLate(this.mediator, 'output', outputDir, copyInto(outputDir, made, { part, mayBeThere: wasMade }));
  }

  #refreshList(): void {
    this.mediator.notification('HOTFOLDER.GET_SHEET_QUEUED_LIST', { receive: 'HOTFOLDER.RECEIVE_SHEET_QUEUED_LIST' });
  }

  get #jobs() {
    const jobs = serviceRegistry.get('sheetdb');
    if (!jobs) throw new Error('The sheet database is not there');
    return jobs;
  }
}

/** Under the next number; an application that was ended may have copied it already. */
async function copyInto(
  outputDir: string,
  made: string,
  { part, mayBeThere }: { part: string; mayBeThere: boolean },
): Promise<string> {
  const comesOut = () => writeFile(outMark(made), '');
  let name = mayBeThere ? await findCopy(made, outputDir, /^\d+\.pdf$/) : undefined;
  if (name) await rm(part, { force: true });
  else name = await copyBeside(made, outputDir, await nextSheetNames(outputDir), part, comesOut);
  const path = join(outputDir, name);
  // The sheet is out: not every drive can do this, and a program that watches the folder may have taken the file.
  await writeToDisk(path).catch(() => {});
  return path;
}

/** The PDF is there: a list that misses it is no reason to have it made again. */
function recordSheet({ processId, sheet }: AcceptedSheet, outputPath: string): void {
  const sheetNumber = basename(outputPath, '.pdf');
  try {
    const db = serviceRegistry.get('db')!;
    if (db.respondToGetSavedSheetRows({ processId, sheetNumber, since: '2000-01-01' }).sheet) return;
    db.respondToSaveNestingSheetInfo({
      processId,
      sheetNumber,
      outputPath,
      totalParts: sheet.items.length,
      totalGroups: 1,
      binWidth: sheet.sheetW,
      binHeight: sheet.sheetH,
      productType: 'sheet',
    });
  } catch (error) {
    log.error(`${processId} was not put on record: ${messageOf(error)}`);
  }
}

/** Lies beside a PDF that may have come out: its copies have to wait until the output folder tells. */
const outMark = (made: string) => `${made}.out`;
const madePdf = ({ processId }: AcceptedSheet) => join(madeFolder(), `${processId}.pdf`);
const madeFolder = () => join(workFolderPath('hotfolderSheet'), 'processing', 'sheets');

export function sheetPdfCommand(order: SheetPdfOrder, outputPath: string): EnginePayload<'creating_sheet_nest_pdf'> {
  return {
    type: 'creating_sheet_nest_pdf',
    items: order.items,
    output_path: outputPath,
    sheet_w_mm: order.sheetW,
    sheet_h_mm: order.sheetH,
    register_mark: order.registerMark ?? null,
    white_under: order.whiteUnder ?? null,
  };
}

/** The names for the next sheets of a folder, from the highest number there on: 0008.pdf, 0009.pdf and so on. */
export async function nextSheetNames(folder: string): Promise<Iterable<string>> {
  const numbers = (await readdir(folder)).flatMap((name) => /^(\d+).*\.pdf$/.exec(name)?.[1] ?? []).map(Number);
  return namesFrom(Math.max(0, ...numbers) + 1);
}

function* namesFrom(first: number): Generator<string> {
  for (let number = first; ; number += 1) yield `${String(number).padStart(4, '0')}.pdf`;
}
