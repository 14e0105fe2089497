import type { EngineCommandName, EngineCommands } from '../../shared/engineCommands.ts';
import { messageOf } from '../../shared/errors.ts';
import { EngineEnded } from '../engine/EngineEnded.ts';
import { type EngineStep, runEngine } from '../engine/runEngine.ts';

export type ConvertAnswer<Name extends EngineCommandName> =
  ({ ok: true } & EngineCommands[Name]['result']) | { ok: false; error: string };

/** `runEngine`, with a failure as its answer. When the application closes in the middle of it, nobody hears of it again. */
export async function runPythonConvert<Name extends EngineCommandName>(
  payload: EngineStep<Name>['payload'],
  label: string,
  timeout: number,
): Promise<ConvertAnswer<Name>> {
  try {
    return { ok: true, ...(await runEngine<Name>({ payload, label, timeout })) };
  } catch (error) {
    if (error instanceof EngineEnded && error.onPurpose) return new Promise(() => undefined);
    return { ok: false, error: messageOf(error) };
  }
}
