import { readWhenFree } from '../../node/files.ts';
import type { NestedPartCount } from '../../shared/mediator/events.ts';
import { jobFiles, readTicket } from '../hotfolder/jobFolders.ts';

/** The copies of each part on a sheet, in the order in which its drawing names them. */
export async function countParts(finalSvg: string): Promise<{ uuid: string; count: number }[]> {
  const counts = new Map<string, number>();
  for (const [, uuid] of (await readWhenFree(finalSvg)).toString().matchAll(/data-uuid="([^"]+)"/g)) {
    counts.set(uuid!, (counts.get(uuid!) ?? 0) + 1);
  }
  return Array.from(counts, ([uuid, count]) => ({ uuid, count }));
}

/** What is known of each part, and how many of its copies still have to be nested. */
export function describeParts(
  counts: readonly { uuid: string; count: number }[],
  requestedQuantities: Readonly<Record<string, number>>,
  workFolder: string,
): NestedPartCount[] {
  return counts.map(({ uuid, count }) => {
    const ticket = readTicket(jobFiles(workFolder, uuid).ticket);
    const requestedCount = requestedQuantities[uuid] || count;
    return {
      uuid,
      count,
      originalName: ticket?.original_name || '',
      enqueuedAt: ticket?.history?.[0]?.ts || '',
      requestedCount,
      remaining: Math.max(0, requestedCount - count),
    };
  });
}
