import { appendFile, mkdir, rename, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { messageOf } from '../../../shared/errors.ts';
import type { OutlineSummary } from '../../../shared/intake/outlineCopies.ts';
import type { ServiceConsole } from '../../base/Service.ts';
import { glyphCounts } from './outlineBundle.ts';

const MOST_BYTES = 5 * 1024 * 1024;

/** What came of each copy, a line each, for whoever wants to know how well and how fast they are made. It names no file. */
export class OutlineLog {
  constructor(
    private readonly folder: string,
    private readonly logger: ServiceConsole,
  ) {}

  async append(event: string, summary: OutlineSummary): Promise<void> {
    const path = join(this.folder, 'outline-log.jsonl');
    const line = JSON.stringify({ at: new Date().toISOString(), event, ...outlineLogFields(summary) });
    try {
      await mkdir(this.folder, { recursive: true });
      const size = await stat(path).then(
        ({ size }) => size,
        () => 0,
      );
      if (size > MOST_BYTES) await rename(path, `${path}.1`);
      await appendFile(path, `${line}\n`);
    } catch (error) {
      this.logger.warn('[R2Service] 아웃라인 로그 실패:', messageOf(error));
    }
  }
}

export function outlineLogFields(summary: OutlineSummary) {
  const { attempts, error, gateWorkers, parallelFallback } = summary;
  return {
    status: summary.status,
    code: summary.code,
    pages: summary.pages,
    text_pages: summary.textPages,
    outlined: summary.outlined,
    text_left_pages: summary.left,
    kept: summary.keptKinds,
    kept_reasons: summary.keptReasons,
    size_in: summary.sizeIn,
    size_out: summary.sizeOut,
    elapsed_ms: summary.elapsedMs,
    peak_mb: summary.peakMb,
    wait_ms: summary.waitMs,
    deadline_s: summary.deadlineS,
    max_pages: summary.maxPages,
    glyph_checked: summary.glyphChecked,
    glyph_failed: summary.glyphFailed,
    gate_hires_checked: summary.hiresChecked,
    gate_hires_passed: summary.hiresPassed,
    gate_skipped_tr3: summary.skippedTr3,
    started_at: summary.engineStartedAt,
    ended_at: summary.engineEndedAt,
    engine_build: summary.engineBuild,
    ...(attempts !== undefined && { deliver_attempts: attempts }),
    ...(error && { deliver_error: error }),
    ...(summary.substitute && { substitute: true }),
    kept_pages_total: summary.keptPagesTotal,
    glyph_notes: glyphCounts(summary),
    font_substituted: summary.fontSubst?.length ?? null,
    substitute_mismatch: summary.substituteMismatch,
    tkoverlap_pages: summary.tkoverlapPages,
    gate_workers: gateWorkers?.n ?? null,
    gate_workers_why: gateWorkers?.why ?? null,
    gate_start_ms: gateWorkers?.startMs ?? null,
    gate_workers_avail_mb: gateWorkers?.availMb ?? null,
    gate_workers_est_mb: gateWorkers?.estMb ?? null,
    gate_workers_phys: gateWorkers?.phys ?? null,
    gate_workers_cpu: gateWorkers?.cpu ?? null,
    parallel_fallback: parallelFallback?.length ? parallelFallback : null,
    parallel_memory_pages: summary.parallelMemoryPages,
  };
}
