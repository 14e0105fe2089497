import type { EngineMessage, EnginePayload } from '../../shared/engineCommands.ts';
import { withSecondTry } from './EngineEnded.ts';
import { getDaemon } from './pythonDaemon.ts';
import { type EngineRun, spawnPython } from './spawnPython.ts';

export interface EngineStep {
  payload: EnginePayload;
  /** The step's name in the log. */
  label: string;
  timeout: number;
  onMessage?: (message: EngineMessage) => void;
  /** Gets the process, when the step has one of its own. */
  onStart?: (child: EngineRun['child']) => void;
}

/**
 * Runs one command through the engine's daemon, or in a process of its own where there is none. The last message that
 * says how it went decides, even when the process ends badly after it; without one, the end of the run does.
 */
export function runEngine(step: EngineStep): Promise<void> {
  return withSecondTry(() => runOnce(step));
}

async function runOnce({ payload, label, timeout, onMessage, onStart }: EngineStep): Promise<void> {
  let verdict: EngineMessage | undefined;
  const listen = (message: EngineMessage) => {
    if (typeof message.ok === 'boolean') verdict = message;
    onMessage?.(message);
  };
  let failure: unknown;
  const daemon = getDaemon();
  try {
    if (daemon?.isReady) {
      await daemon.send({ payload, timeout, onMessage: listen }).promise;
    } else {
      const { promise, child } = spawnPython({ payload, timeout, label, onMessage: listen });
      onStart?.(child);
      await promise;
    }
  } catch (error) {
    failure = error;
  }
  if (verdict?.ok) return;
  if (verdict) throw new Error(verdict.error || `[${label}] unknown error`, { cause: failure });
  if (failure) throw failure;
}
