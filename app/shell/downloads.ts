import { createWriteStream } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import type { HostSession } from '../host/index.ts';
import { localFilePath } from '../shared/address.ts';
import { messageOf } from '../shared/errors.ts';
import type { JobTicket } from '../shared/jobs.ts';
import type { ShellContext } from './context.ts';
import { copyOver, deliver } from './deliverFile.ts';

/** Asks where to put what a page downloads, and puts only a complete file there. */
export function takeOverDownloads({ host, translation: { t } }: ShellContext): void {
  const session = host.session();
  session.onDownload(async ({ address, fileName }) => {
    try {
      const source = localFilePath(address);
      const name = (source && (await originalName(source))) || fileName || 'download.pdf';
      const target = await host.dialogs.saveFile({
        defaultPath: join(host.desktop.downloadsDir, name),
        filters: [
          { name: t('main.dialog.pdfFilter'), extensions: ['pdf'] },
          { name: t('main.dialog.allFilter'), extensions: ['*'] },
        ],
      });
      if (!target) return;
      await (source ? copyOver(source, target) : fetchTo(address, target, session));
    } catch (error) {
      console.error(`[Download] ${messageOf(error)}`);
    }
  });
}

/** The file of a job is called `original.pdf`; its ticket knows what the customer called it. */
async function originalName(file: string): Promise<string | undefined> {
  try {
    const ticket = JSON.parse(await readFile(join(dirname(file), 'ticket.json'), 'utf8')) as JobTicket;
    return ticket.original_name;
  } catch {
    return undefined; // Not the file of a job.
  }
}

async function fetchTo(address: string, target: string, session: HostSession): Promise<void> {
  // What the page may download can depend on its login.
  const cookies = await session.cookies(address);
  const response = await fetch(address, {
    headers: cookies.length ? { cookie: cookies.map(({ name, value }) => `${name}=${value}`).join('; ') } : {},
  });
  if (!response.ok || !response.body) throw new Error(`The server answered ${response.status}`);
  const body = Readable.fromWeb(response.body);
  await deliver(target, (part) => pipeline(body, createWriteStream(part)));
}
