import { copyFile, readdir, rm, stat, writeFile } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { askFolder, isTakenAway, isWithinReach } from '../../../node/askFolder.ts';
import { findCopy, moveIfFree, reserveFile } from '../../../node/deliverFile.ts';
import { fileExists } from '../../../node/files.ts';
import { comparableName, numberedName } from '../folders/freeNames.ts';

const MOST_NAMES = 1000;

export interface Delivery {
  src: string;
  /** The folder below which the file lies, where that may be on a share: while it is away, nobody has taken the file. */
  srcBase?: string | undefined;
  /** The first name that is tried. */
  name: string;
  /** Below the destination; it is made where it is missing. */
  subfolder?: ((destination: string) => Promise<string>) | undefined;
  /** What is told of the file: it lies beside it before the file shows up. */
  sidecar?: { ending: string; record: object } | undefined;
  /** Hears where the file will be, before anything is there. */
  begins?: ((dest: string) => Promise<void>) | undefined;
  /** Asked when it has been copied: false when somebody has changed the source meanwhile. */
  isWhole?: (() => Promise<boolean>) | undefined;
  /** Where it was to be when the application ended in the middle: it goes on from there, and comes once. */
  begun?: string | undefined;
}

/** Fails with a `code` that the screens know. */
class DeliveryError extends Error {
  constructor(readonly code: 'source_missing' | 'access_timeout' | 'not_dir' | 'name_exhausted' | 'EBUSY') {
    super(code);
  }
}

/**
 * Copies a file into a folder that another program watches: it shows up complete, under a free name. A missing destination
 * is never made: it may be a share that is not connected. A failure leaves nothing there.
 */
export async function deliverCopy(
  destination: string,
  { src, srcBase, name, subfolder, sidecar, begins, begun, isWhole }: Delivery,
): Promise<{ name: string; dest: string }> {
  if (!(await isWithinReach(src))) {
    const isGone = srcBase === undefined || (await isTakenAway(src, srcBase));
    throw new DeliveryError(isGone ? 'source_missing' : 'access_timeout');
  }
  const status = await askFolder(destination, () => stat(destination));
  if (!status.isDirectory()) throw new DeliveryError('not_dir');
  if (begun && (await hasArrived(begun, src, sidecar))) return { name: basename(begun), dest: begun };
  const folder = subfolder ? await askFolder(destination, () => subfolder(destination)) : destination;

  const taken = new Set((await askFolder(destination, () => readdir(folder))).map(comparableName));
  const endings = ['', '.part', ...(sidecar ? [sidecar.ending] : [])];
  for (let number = 0; number < MOST_NAMES; number += 1) {
    const candidate = numberedName(name, number);
    if (endings.some((ending) => taken.has(comparableName(candidate + ending)))) continue;
    const dest = join(folder, candidate);
    await begins?.(dest);
    if (await place(src, dest, { sidecar, isWhole })) return { name: candidate, dest };
  }
  throw new DeliveryError('name_exhausted');
}

/** Whether the copy was complete. What there is of it otherwise goes. */
async function hasArrived(dest: string, src: string, sidecar: Delivery['sidecar']): Promise<boolean> {
  await rm(`${dest}.part`, { force: true });
  if (await fileExists(dest)) {
    const name = basename(dest);
    return (await findCopy(src, dirname(dest), { test: (each) => each === name })) !== undefined;
  }
  if (sidecar) await rm(dest + sidecar.ending, { force: true });
  return false;
}

/** False: somebody else took the name meanwhile. */
async function place(
  src: string,
  dest: string,
  { sidecar, isWhole }: Pick<Delivery, 'sidecar' | 'isWhole'>,
): Promise<boolean> {
  const beside = sidecar && dest + sidecar.ending;
  if (beside && !(await reserveFile(beside))) return false;
  let isThere = false;
  try {
    if (beside) await writeFile(beside, JSON.stringify(sidecar.record, null, 1));
    isThere = await copyWhole(src, dest, isWhole);
    return isThere;
  } finally {
    if (beside && !isThere) await rm(beside, { force: true });
  }
}

async function copyWhole(src: string, dest: string, isWhole: Delivery['isWhole']): Promise<boolean> {
  const part = `${dest}.part`;
  if (!(await reserveFile(part))) return false;
  try {
    await copyFile(src, part);
    if (isWhole && !(await isWhole())) throw new DeliveryError('EBUSY');
    return await moveIfFree(part, dest);
  } finally {
    await rm(part, { force: true });
  }
}
