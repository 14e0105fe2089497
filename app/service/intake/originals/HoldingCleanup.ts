import { messageOf } from '../../../shared/errors.ts';
import type { IntakeCore } from '../IntakeCore.ts';
import type { IntakeRetention } from './IntakeRetention.ts';

const START_DELAY_MS = 30_000;
const INTERVAL_MS = 6 * 60 * 60_000;
const SOON_MS = 10_000;

/**
 * Empties the keeping of originals, whatever the settings say now: after the start, every few hours, and soon when a file
 * came in while the drive was nearly full.
 */
export class HoldingCleanup {
  #timers: NodeJS.Timeout[] = [];
  #soon: NodeJS.Timeout | undefined;

  constructor(
    private readonly core: IntakeCore,
    private readonly retention: IntakeRetention,
    /** What else is to be cleared away as often. */
    private readonly others: () => Promise<void>,
  ) {}

  start(): void {
    const clean = () => void this.run().then(this.others);
    this.#timers = [setTimeout(clean, START_DELAY_MS).unref(), setInterval(clean, INTERVAL_MS).unref()];
  }

  stop(): void {
    for (const timer of [...this.#timers, this.#soon]) clearTimeout(timer);
  }

  /** To be told of each file that came in. */
  async kept(baseDir: string): Promise<void> {
    if (this.#soon || !(await this.retention.diskLow(baseDir))) return;
    this.#soon ??= setTimeout(() => {
      this.#soon = undefined;
      void this.run();
    }, SOON_MS).unref();
  }

  async run(): Promise<void> {
    const { logger } = this.core;
    try {
      const result = await this.retention.cleanup();
      const { expired, early, earlyBytes, errors, skipped_links } = result;
      if (expired || early || errors || skipped_links) logger.log('[R2Service] 임시 보관 정리:', result);
      if (early === 0) return;
      logger.warn('[R2Service] 디스크 공간 부족 — 임시 보관 원본을 기간보다 일찍 지움:', { early, earlyBytes });
      this.core.notice('retention_disk', { count: early, freedMb: Math.round(earlyBytes / 1024 ** 2) });
    } catch (error) {
      logger.warn('[R2Service] 임시 보관 정리 실패:', messageOf(error));
    }
  }
}
