import type { EngineMessage, EnginePayload } from '../../shared/engineCommands.ts';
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

/** Runs one command through the engine's daemon, or in a process of its own where there is none. */
export async function runEngine({ payload, label, timeout, onMessage, onStart }: EngineStep): Promise<void> {
  let failure: string | undefined;
  const listen = (message: EngineMessage) => {
    if (message.ok === false) failure = message.error;
    onMessage?.(message);
  };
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
    // The exit code alone helps nobody.
    throw failure ? new Error(`[${label}] ${failure}`, { cause: error }) : error;
  }
}
