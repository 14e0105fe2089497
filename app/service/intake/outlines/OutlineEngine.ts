import type { EngineMessage } from '../../../shared/engineCommands.ts';
import type { OutlinedCopy, OutlineRequest } from '../../../shared/intake/copyCommands.ts';
import { OUTLINE_MAX_PAGES } from '../../../shared/intake/outlineCopies.ts';
import type { ServiceConsole } from '../../base/Service.ts';
import { outcomeOf, runSeparateEngine, type SeparateRun } from '../../engine/runSeparateEngine.ts';
import { qkProducer } from '../qkProducer.ts';

/** The engine ends by itself in time; one that doesn't is ended so much later. */
const KILL_MARGIN_S = 60;
const PROBE_LIMIT_MS = 60_000;

/** What came of a copy. Where the engine did not get that far, only how it ended is known. */
export type OutlineResult = Pick<OutlinedCopy, 'status'> & Partial<OutlinedCopy>;

export interface OutlineRun extends Required<Pick<OutlineRequest, 'input' | 'output' | 'deadline_s' | 'gate_workers'>> {
  onProgress(progress: EngineMessage): void;
}

/** How long the engine may work on a file, in seconds. */
export function outlineDeadlineS(pages: number): number {
  return Math.min(1800, Math.max(1200, Math.ceil(pages * 3)));
}

export class OutlineEngine {
  #isSupported: Promise<boolean> | null = null;
  #isLogged = false;

  constructor(private readonly logger: ServiceConsole) {}

  /** Whether this engine can make such copies. Once it has said so it is not asked again. */
  async isSupported(): Promise<boolean> {
    this.#isSupported ??= this.#probe();
    const isSupported = await this.#isSupported;
    if (!isSupported) this.#isSupported = null;
    return isSupported;
  }

  /** It never fails, and lets everything else on the computer go first. */
  async make({ onProgress, ...request }: OutlineRun): Promise<OutlineResult> {
    if (!this.#isLogged) await this.isSupported(); // The log tells which readers compare the copies.
    const run = await runSeparateEngine({
      payload: { type: 'intake_outline', ...request, max_pages: OUTLINE_MAX_PAGES, producer: qkProducer() },
      label: 'IntakeOutline',
      limitMs: (request.deadline_s + KILL_MARGIN_S) * 1000,
      isBackground: true,
      onProgress,
    });
    return outcomeOf<OutlinedCopy>(run);
  }

  async #probe(): Promise<boolean> {
    const run = await runSeparateEngine({
      payload: { type: 'intake_outline', probe: true },
      label: 'IntakeOutlineProbe',
      limitMs: PROBE_LIMIT_MS,
    });
    const fields = outlineProbeLogFields(run);
    if (!this.#isLogged) this.logger.log('[R2Service] 아웃라인 엔진 probe:', fields);
    this.#isLogged = true;
    return fields.supported;
  }
}

function outlineProbeLogFields({ answer, isKnown }: SeparateRun<'intake_outline'>) {
  if (!isKnown) return { supported: false, reason: 'engine_unsupported' };
  if (!answer?.ok || answer.status !== 'probe') return { supported: false, reason: 'no_response' };
  const { max_pages, deadline_s, pdfium = null, pdfium_ok, pdfium_missing } = answer;
  return { supported: true, max_pages, deadline_s, pdfium, pdfium_ok, pdfium_missing };
}
