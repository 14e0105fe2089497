import { mkdir, mkdtemp, readdir, rm, stat } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { fileExists } from '../../../node/files.ts';
import { comparable } from '../../../node/paths.ts';
import { runtime } from '../../../node/runtime.ts';
import { messageOf } from '../../../shared/errors.ts';
import type { NormalizedCopy } from '../../../shared/intake/copyCommands.ts';
import { outcomeOf, runSeparateEngine } from '../../engine/runSeparateEngine.ts';
import type { IntakeCore } from '../IntakeCore.ts';

const LEFTOVERS_AFTER_MS = 7 * 24 * 60 * 60_000;
const KILL_MARGIN_S = 30;

/** What came of it, and the copy that is printed; none when the file itself is. */
export interface Fitting {
  norm: NormalizedCopy;
  work: string | null;
}

/**
 * Copies of print files whose pages have standard sizes. Each lies in a folder of its own, under the name that it is
 * printed by, until it has been delivered.
 */
export class FittedCopies {
  readonly #folder = join(runtime().userDataDir, 'intake-print-norm');

  constructor(private readonly core: IntakeCore) {}

  /** It never fails: then the file is printed as it is. */
  async make(src: string, pages: number): Promise<Fitting> {
    let work: string | null = null;
    let norm: NormalizedCopy;
    try {
      await mkdir(this.#folder, { recursive: true });
      work = join(await mkdtemp(join(this.#folder, 'n')), basename(src));
      norm = await fitPages(src, work, pages);
      if (norm.status === 'applied' && !(await fileExists(work))) norm = failed('no_output');
    } catch (error) {
      this.core.logger.warn('[R2Service] 인쇄본 쪽 크기 맞춤 실패 — 맞추지 않은 파일을 복사:', messageOf(error));
      norm = failed('failed');
    }
    const { status, code, changed, nonstandard, elapsed_ms } = norm;
    this.core.logger.log('[R2Service] 인쇄본 쪽 크기 맞춤:', {
      ...{ status, code, pages: norm.pages, changed, nonstandard: nonstandard?.count, ms: elapsed_ms },
    });
    if (norm.status === 'applied') return { norm, work };
    if (work) await this.remove(work);
    return { norm, work: null };
  }

  /** Only a copy that was made here goes. */
  async remove(path: string): Promise<void> {
    const own = dirname(path);
    if (comparable(dirname(own)) !== comparable(this.#folder)) return;
    await rm(own, { recursive: true, force: true }).catch(() => undefined); // The next clean-up tries again.
  }

  /** Copies that an application left behind when it was killed. Those that still wait for their delivery stay. */
  async removeLeftovers(waiting: readonly string[]): Promise<void> {
    const kept = new Set(waiting.map((path) => comparable(dirname(path))));
    for (const name of await readdir(this.#folder).catch(() => [])) {
      const folder = join(this.#folder, name);
      const age = Date.now() - (await stat(folder)).mtimeMs;
      if (age >= LEFTOVERS_AFTER_MS && !kept.has(comparable(folder)))
        await rm(folder, { recursive: true, force: true });
    }
  }
}

async function fitPages(input: string, output: string, pages: number): Promise<NormalizedCopy> {
  const deadline_s = Math.min(600, Math.max(60, Math.ceil(30 + 0.1 * pages)));
  const run = await runSeparateEngine({
    payload: { type: 'print_normalize', input, output, deadline_s },
    label: 'PrintNormalize',
    limitMs: (deadline_s + KILL_MARGIN_S) * 1000,
  });
  return { elapsed_ms: 0, ...outcomeOf<NormalizedCopy>(run) };
}

const failed = (code: string): NormalizedCopy => ({ status: 'failed', code, elapsed_ms: 0 });
