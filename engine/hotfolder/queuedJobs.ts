import { existsSync, readdirSync } from 'node:fs';
import { basename, join, resolve } from 'node:path';
import { readWhenFree } from '../../app/node/filesNow.ts';
import { isCutFromPdf } from '../../app/shared/jobs.ts';
import { readOutline } from '../outline/svg.ts';

/** A job folder of a work folder, with the files that preparing the part makes. */
export interface QueuedJob {
  id: string;
  pdf: string;
  cutLine: string;
  outline: string;
}

/** The parts that nesting still needs an outline of. */
export function jobsWithoutOutline(workFolder: string): QueuedJob[] {
  const queued = join(workFolder, 'queued');
  if (!existsSync(queued)) return []; // No part has come in yet.
  return readdirSync(queued, { withFileTypes: true })
    .filter((entry) => entry.isDirectory())
    .map(({ name }) => queuedJob(workFolder, name))
    .filter(({ outline }) => !existsSync(outline));
}

export function queuedJob(workFolder: string, id: string): QueuedJob {
  const folder = join(workFolder, 'queued', id);
  const drawings = join(folder, 'derived', 'svg');
  return {
    id,
    pdf: join(folder, 'original.pdf'),
    cutLine: join(drawings, `${id}.svg`),
    outline: join(drawings, `${id}_flattened.svg`),
  };
}

/** Whether its cut line comes out of its PDF; as long as there is no record, whether there is a PDF. */
export function takesCutLineFromPdf({ pdf }: QueuedJob): boolean {
  try {
    return isCutFromPdf(JSON.parse(readWhenFree(join(pdf, '..', 'ticket.json')).toString()));
  } catch {
    return existsSync(pdf);
  }
}

/** What the cut line of the part in a job folder was called when it was found; nothing when none has been looked for. */
export function foundCutNames(jobFolder: string): string[] {
  const { outline } = queuedJob(resolve(jobFolder, '../..'), basename(jobFolder));
  return existsSync(outline) ? readOutline(readWhenFree(outline).toString()).cutLineNames : [];
}
