import type { EngineMessage } from '../../../shared/engineCommands.ts';
import type { GoodInspection, InspectResult } from '../../../shared/intake/inspection.ts';
import { runSeparateEngine } from '../../engine/runSeparateEngine.ts';
import { deadlineForFile } from '../intakeDeadline.ts';

const BASE_S = 110;
const MOST_S = 400;
/** The engine ends by itself in time; one that doesn't is ended so much later. */
const KILL_MARGIN_S = 20;
const DEEP_CHECK_S = 20;

/** Has the engine look at a file. It never fails; null: this engine can't inspect files. */
export async function inspectPdf(
  input: string,
  onProgress?: (progress: EngineMessage) => void,
): Promise<InspectResult | null> {
  const deadline_s = await deadlineForFile(input, BASE_S, MOST_S);
  const { answer, failure, isKnown } = await runSeparateEngine({
    payload: { type: 'intake_inspect', input, deadline_s, deep_check_s: DEEP_CHECK_S },
    label: 'IntakeInspect',
    limitMs: (deadline_s + KILL_MARGIN_S) * 1000,
    onProgress,
  });
  if (!isKnown) return null;
  if (!answer) return { ok: false, error: failure ?? 'no result' };
  return answer.ok ? asFarAsItGot(answer) : answer;
}

/** An engine that was ended in the middle has told what it knew by then. */
function asFarAsItGot(result: GoodInspection): GoodInspection {
  const { partial, stage, structure, findings } = result;
  if (!partial) return result;
  if (stage === 'before_deep') {
    return { ...result, ...(structure && { structure: { ...structure, deep_check: 'killed' } }) };
  }
  return {
    ...result,
    findings: [...findings, { code: 'inspect_timeout', level: 'caution' }],
    timed_out: true,
    verdict: findings.some(({ level }) => level === 'danger') ? 'danger' : 'caution',
  };
}
