import type { EngineCommandName, EngineCommands, EngineMessage, EnginePayload } from '../../shared/engineCommands.ts';
import { messageOf } from '../../shared/errors.ts';
import { EngineEnded } from '../engine/EngineEnded.ts';
import { runEngine } from '../engine/runEngine.ts';

export type ConvertAnswer<Name extends EngineCommandName> = { ok: boolean; error?: string } & Partial<
  EngineCommands[Name]['result']
>;

/**
 * Runs a short command in the engine that is running already; what may take minutes goes through `runSeparateEngine`. Answers
 * what the engine said of it last, a failure too. An engine that said nothing is judged by how it ended. When the
 * application closes in the middle of it, nobody hears of it again.
 */
export async function runPythonConvert<Name extends EngineCommandName>(
  payload: { type: Name } & EngineCommands[Name]['payload'],
  label: string,
  timeout: number,
): Promise<ConvertAnswer<Name>> {
  let answer: EngineMessage | null = null;
  const onMessage = (message: EngineMessage) => {
    if (typeof message.ok === 'boolean') answer = message;
  };
  let end: EngineMessage = { ok: true };
  try {
    await runEngine({ payload: payload as unknown as EnginePayload, label, timeout, onMessage });
  } catch (error) {
    if (error instanceof EngineEnded && error.onPurpose) return new Promise(() => undefined);
    end = { ok: false, error: messageOf(error) };
  }
  return (answer ?? end) as unknown as ConvertAnswer<Name>;
}
