import { mkdir, readdir, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { runtime } from '../../../node/runtime.ts';
import { messageOf } from '../../../shared/errors.ts';
import { config } from '../../../shared/mediator/Config.ts';
import type { ServiceConsole } from '../../base/Service.ts';
import { downloadWithResume } from './downloadWithResume.ts';

const KEEP_MS = 7 * 86_400_000;

interface WantedFile {
  signedUrl: string;
  key: string;
  fileName: string;
}

/**
 * Fetches a file and answers where it lies, complete. It is tried several times, and what an earlier run of the
 * application had of it is used.
 */
export async function fetchPart({ signedUrl, key, fileName }: WantedFile, logger: ServiceConsole): Promise<string> {
  const part = partOf(key);
  await mkdir(partsDir(), { recursive: true });
  const pauses = config.intakeRetryMs;
  for (let attempt = 1; ; attempt++) {
    try {
      await downloadWithResume(signedUrl, part, /\.x?html?$/i.test(fileName));
      return part;
    } catch (error) {
      const wait = pauses[attempt - 1];
      if (wait === undefined) throw error;
      logger.warn(`[R2Service] intake 재시도(${attempt}/${pauses.length}):`, messageOf(error));
      await pause(wait);
    }
  }
}

/** For a file that may have changed since an earlier run or attempt had a part of it. */
export async function removePart(key: string): Promise<void> {
  await rm(partOf(key), { force: true });
}

/** Removes what nobody has gone on with for a week. */
export async function removeOldParts(): Promise<void> {
  for (const name of await readdir(partsDir()).catch(() => [])) {
    const path = join(partsDir(), name);
    const found = await stat(path).catch(() => null);
    const isOld = found !== null && found.mtimeMs < Date.now() - KEEP_MS;
    if (name.endsWith('.part') && isOld) await rm(path, { force: true }).catch(() => undefined);
  }
}

function partOf(key: string): string {
  return join(partsDir(), `${key}.part`);
}

function partsDir(): string {
  return join(runtime().userDataDir, 'intake-tmp');
}
