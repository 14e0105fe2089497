import { randomUUID } from 'node:crypto';
import { existsSync, mkdirSync, readdirSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { extname, join, parse } from 'node:path';
import { readWhenFree, renameWhenFree } from '../../app/node/filesNow.ts';
import { type JobTicket, SIDECAR_ENDING, type WatcherJobEvent } from '../../app/shared/jobs.ts';
import { finishMove, moveFile } from './moveFile.ts';
import { makeTicket } from './ticket.ts';

type Part = 'staging' | 'queued' | 'bins';

export type Intake = { job: WatcherJobEvent['payload'] } | { refused: string };

/**
 * Makes job folders of the files in a hot folder. Each is put together in `staging` and appears in `queued` by one rename, so
 * that a process killed at any moment loses no file and takes none twice.
 */
export class JobFolders {
  readonly #hotFolder: string;
  readonly #work: string;
  readonly #extensions: ReadonlySet<string>;

  constructor(hotFolder: string, workFolder: string, extensions: readonly string[]) {
    this.#hotFolder = hotFolder;
    this.#work = workFolder;
    this.#extensions = new Set(extensions);
  }

  /** Moves a file out of the hot folder: into a job folder, or to `bins` when it is of no use here. */
  async take(name: string): Promise<Intake> {
    const id = randomUUID();
    const folder = join(this.#work, 'staging', id);
    const path = join(this.#hotFolder, name);
    const extension = extensionOf(name);
    mkdirSync(folder, { recursive: true });
    try {
      const ticket = makeTicket(path, name, extension === '.pdf' ? 'pdf' : 'image');
      writeFileSync(join(folder, 'ticket.json'), JSON.stringify(ticket, null, 2), { flush: true });
      await moveFile(path, folder, `original${extension}`);
    } catch (error) {
      rmSync(folder, { recursive: true, force: true });
      throw error;
    }
    return this.#finish(id);
  }

  /** Brings to an end what was begun, by a process that was killed or with a drive that went away. */
  finishBegun(): Intake[] {
    return this.#list('staging').flatMap((begun) => {
      try {
        // A watcher that is just being ended may still put a file there: it finds the folder no more.
        const id = randomUUID();
        const folder = join(this.#work, 'staging', id);
        renameSync(join(this.#work, 'staging', begun), folder);
        if (originalIn(folder)) return this.#finish(id);
        rmSync(folder, { recursive: true, force: true }); // Its file is still in the hot folder.
      } catch {
        // The next time it may work: the drive is back, or there is room again.
      }
      return [];
    });
  }

  #finish(id: string): Intake {
    const folder = join(this.#work, 'staging', id);
    finishMove(folder);
    const { original_name: name } = readTicket(folder);
    this.#removeSidecar(name);
    if (this.#extensions.has(extensionOf(name))) {
      renameWhenFree(folder, join(this.#folder('queued'), id));
      return this.#describe(id);
    }
    renameWhenFree(join(folder, originalIn(folder)!), freePath(this.#folder('bins'), name));
    rmSync(folder, { recursive: true, force: true });
    return { refused: name };
  }

  /** The next file of the same name must not take it for its own. */
  #removeSidecar(name: string): void {
    for (const spelling of new Set([name, name.normalize('NFD')])) {
      const path = join(this.#hotFolder, spelling);
      if (existsSync(path)) continue; // That file has come since, and its sidecar with it.
      try {
        rmSync(path + SIDECAR_ENDING, { force: true });
      } catch {
        // Locked, or the name would be too long for there to be one. The job must not wait for that.
      }
    }
  }

  #list(part: Part): string[] {
    try {
      return readdirSync(this.#folder(part));
    } catch {
      return []; // The disk is full or away. The next time it may work.
    }
  }

  /** Made anew when somebody has removed it. */
  #folder(part: Part): string {
    const path = join(this.#work, part);
    mkdirSync(path, { recursive: true });
    return path;
  }

  #describe(id: string): Intake {
    const folder = join(this.#work, 'queued', id);
    const { original_name, source_type } = readTicket(folder);
    return {
      job: {
        job_id: id,
        original_name,
        source_type,
        ticket: join(folder, 'ticket.json'),
        queued_dir: folder,
        root_path: folder,
        ...(source_type === 'pdf' && { pdf: join(folder, 'original.pdf') }),
      },
    };
  }
}

export const extensionOf = (name: string) => extname(name).toLowerCase();

const originalIn = (folder: string) => readdirSync(folder).find((name) => parse(name).name === 'original');

const readTicket = (folder: string): JobTicket => JSON.parse(readWhenFree(join(folder, 'ticket.json')).toString());

function freePath(folder: string, name: string): string {
  const { name: stem, ext } = parse(name);
  let path = join(folder, name);
  for (let number = 1; existsSync(path); number++) path = join(folder, `${stem} (${number})${ext}`);
  return path;
}
