import { dirname, join } from 'node:path';
import type { Download } from '../host/index.ts';
import { copyOver } from '../node/deliverFile.ts';
import { readText } from '../node/files.ts';
import { localFilePath } from '../shared/address.ts';
import { messageOf } from '../shared/errors.ts';
import type { JobTicket } from '../shared/jobs.ts';
import type { ShellContext } from './context.ts';

/** Each embedded view has a store of its own. */
const PARTITIONS = [undefined, 'persist:manager', 'persist:admin'];

/** Asks where to put what a page downloads, and puts only a complete file there. */
export function takeOverDownloads(shell: ShellContext): void {
  for (const partition of PARTITIONS) {
    shell.host.session(partition).onDownload(async (download) => {
      try {
        await save(shell, download);
      } catch (error) {
        console.error(`[Download] ${messageOf(error)}`);
      }
    });
  }
}

async function save({ host, translation: { t } }: ShellContext, { address, fileName, file }: Download): Promise<void> {
  const ownFile = localFilePath(address);
  const name = (ownFile && (await originalName(ownFile))) || fileName || 'download.pdf';
  const target = await host.dialogs.saveFile({
    defaultPath: join(host.desktop.downloadsDir, name),
    filters: [
      { name: t('main.dialog.pdfFilter'), extensions: ['pdf'] },
      { name: t('main.dialog.allFilter'), extensions: ['*'] },
    ],
  });
  if (target) await copyOver(ownFile ?? (await file), target);
}

/** The file of a job is called `original.pdf`; its ticket knows what the customer called it. */
async function originalName(file: string): Promise<string | undefined> {
  try {
    const ticket = JSON.parse((await readText(join(dirname(file), 'ticket.json'))) ?? 'null') as JobTicket | null;
    return ticket?.original_name;
  } catch {
    return undefined; // Not the file of a job.
  }
}
