import { mkdir, rm } from 'node:fs/promises';
import { join, parse } from 'node:path';
import { copyBeside, findCopy } from '../../node/deliverFile.ts';
import { messageOf } from '../../shared/errors.ts';
import type { JobTicket } from '../../shared/jobs.ts';
import type { Service } from '../base/Service.ts';
import { serviceRegistry } from '../base/ServiceRegistry.ts';
import { amendTicket, jobFiles, readTicket } from '../hotfolder/jobFolders.ts';
import { dayOf } from '../nesting/outputNames.ts';

/**
 * What follows when a picture has become a sticker: its record, its list picture, and a copy of its PDF in the output
 * folder. An empty path in the job database stands for a copy that is still to be made, also after a crash.
 */
export class StickerDelivery {
  readonly #underWay = new Set<string>();

  constructor(private readonly service: Pick<Service, 'mediator' | 'logger'>) {}

  /** The record comes first: a preview of the sticker writes there too. */
  async note(workPath: string, jobId: string, facts: Partial<JobTicket>): Promise<void> {
    const { mediator, logger } = this.service;
    const isWanted = await outputFolder().catch(() => undefined);
    if (isWanted) mediator.notification('DB.UPDATE_JOB_OUTPUT_PATH', { job_id: jobId, output_path: '' });
    await amendTicket(jobFiles(workPath, jobId).ticket, facts).catch((error) =>
      logger.warn(`[Sticker] The record of ${jobId} stays as it was: ${messageOf(error)}`),
    );
  }

  send(workPath: string, jobId: string): void {
    const { original, thumb } = jobFiles(workPath, jobId);
    this.service.mediator.notification('PDF.GENERATE_PDF_THUMB', {
      pdfPath: original,
      targetPngPath: parse(thumb).dir,
      job_id: jobId,
      productType: 'sticker',
    });
    void this.copy(workPath, jobId);
  }

  /** Never fails: the copy is tried again with the next pictures. */
  async copy(workPath: string, jobId: string): Promise<void> {
    if (this.#underWay.has(jobId)) return; // An output folder in the network can take its time.
    this.#underWay.add(jobId);
    try {
      const output = await outputFolder();
      if (!output) return;
      const { original, ticket } = jobFiles(workPath, jobId);
      const folder = join(output, ...dayOf(new Date()));
      await mkdir(folder, { recursive: true });
      const names = namesFor(readTicket(ticket)?.original_name || jobId);
      const part = join(folder, `incoming.${jobId}.part`);
      let name = await findCopy(original, folder, /\.pdf$/);
      if (name) await rm(part, { force: true });
      else name = await copyBeside(original, folder, names, part);
      this.service.mediator.notification('DB.UPDATE_JOB_OUTPUT_PATH', {
        job_id: jobId,
        output_path: join(folder, name),
      });
    } catch (error) {
      this.service.logger.warn(`[Sticker] ${jobId} was not copied to the output folder: ${messageOf(error)}`);
    } finally {
      this.#underWay.delete(jobId);
    }
  }
}

/** None: the user wants no copies. */
async function outputFolder(): Promise<string | undefined> {
  const record = await serviceRegistry.get('settings')?.loadSettings('sticker_nesting_options');
  return record?.outputPath;
}

function* namesFor(pictureName: string): Generator<string> {
  const { name } = parse(pictureName);
  yield `${name}.pdf`;
  for (let number = 1; ; number += 1) yield `${name}_${number}.pdf`;
}
