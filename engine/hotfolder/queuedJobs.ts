import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { JobTicket } from '../../app/shared/jobs.ts';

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

/** Images get their cut line in another way, and whole sticker sheets need none. */
export function isCutFromPdf(job: QueuedJob): boolean {
  try {
    const ticket: Partial<JobTicket> = JSON.parse(readFileSync(join(job.pdf, '..', 'ticket.json'), 'utf8'));
    const isSheet = ticket.origin === 'web' && ticket.order?.nest_unit === 'sheet';
    return ticket.source_type !== 'image' && !isSheet;
  } catch {
    return existsSync(job.pdf);
  }
}
