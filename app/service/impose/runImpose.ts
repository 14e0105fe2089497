import { join } from 'node:path';
import type { EnginePayload } from '../../shared/engineCommands.ts';
import type { ImposeAnswer, ImposeCommands } from '../../shared/impose/imposeCommand.ts';
import { serviceMediator } from '../base/ServiceMediator.ts';
import { runSeparateEngine } from '../engine/runSeparateEngine.ts';

/** What the requests of a command are answered with, all together. */
interface Answers {
  impose: ImposeAnswer & { features: string[] };
  impose_sample: { output: string };
}

export type ImposeRun<Answer> = ({ ok: true } & Partial<Answer>) | { ok: false; error: string };

/**
 * Runs in a process of its own: a large book would hold up every thumbnail in the engine that serves the window. Errors
 * are short codes; a run that says nothing of how it went has failed.
 */
export async function runImpose<Name extends keyof Answers>(
  payload: { type: Name } & ImposeCommands[Name]['payload'],
  label: string,
  limitMs: number,
): Promise<ImposeRun<Answers[Name]>> {
  const { answer, failure } = await runSeparateEngine({
    payload: payload as EnginePayload,
    label,
    limitMs,
  });
  if (answer?.ok) return answer as ImposeRun<Answers[Name]>;
  const unanswered = failure?.includes('timeout') ? 'timeout' : 'engine';
  return { ok: false, error: answer ? answer.error || 'engine' : unanswered };
}

/** Page numbers and file names are printed in it. */
export const imposeFont = () => join(serviceMediator.assetsDir, 'fonts', 'NotoSansKR-Regular.ttf');
