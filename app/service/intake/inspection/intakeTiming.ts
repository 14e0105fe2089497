import { FIX_STAGES, type FixStage } from '../../../shared/intake/fixStages.ts';
import type { IntakeJob } from '../../../shared/intake/intakeJobs.ts';

type JobTimes = Pick<IntakeJob, 'queuedAt' | 'startedAt' | 'endedAt'>;

/** How long a file waited and what took how long. Times are ISO texts in UTC; a clock that was set back gives null. */
export interface IntakeTiming {
  downloaded_at: string | null;
  queued_at: string | null;
  started_at: string;
  finished_at: string;
  queue_wait_ms: number | null;
  process_ms: number | null;
  /** Null for a stage that did not run; the others add up to the whole. */
  stage_ms: Record<'inspect' | FixStage, number | null>;
  /** Other files that waited when this one's turn came. */
  queue_depth: number | null;
}

export function buildIntakeTiming(
  jobs: { download?: JobTimes; inspect?: JobTimes; stages: Partial<Record<FixStage, JobTimes>> },
  { finishedAt, queueDepth }: { finishedAt: number; queueDepth: number | null },
): IntakeTiming | null {
  const { download, inspect, stages } = jobs;
  const start = inspect?.startedAt;
  if (typeof start !== 'number') return null;
  const ran = FIX_STAGES.flatMap((stage) => {
    const began = stages[stage]?.startedAt;
    return typeof began === 'number' ? [{ stage, began }] : [];
  });
  const spans: IntakeTiming['stage_ms'] = {
    inspect: span(start, ran[0]?.began ?? finishedAt),
    structfix: null,
    fontfix: null,
    spot2cmyk: null,
  };
  ran.forEach(({ stage, began }, index) => {
    spans[stage] = span(began, ran[index + 1]?.began ?? finishedAt);
  });
  return {
    downloaded_at: timeText(download?.endedAt),
    queued_at: timeText(inspect?.queuedAt),
    started_at: new Date(start).toISOString(),
    finished_at: new Date(finishedAt).toISOString(),
    queue_wait_ms: span(inspect?.queuedAt, start),
    process_ms: span(start, finishedAt),
    stage_ms: spans,
    queue_depth: queueDepth,
  };
}

function span(from: number | undefined, to: number): number | null {
  return from === undefined || to < from ? null : Math.round(to - from);
}

function timeText(at: number | null | undefined): string | null {
  return typeof at === 'number' ? new Date(at).toISOString() : null;
}
