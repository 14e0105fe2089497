import { withSecondTry } from '../service/engine/EngineEnded.ts';
import type { EngineMessage, EnginePayload } from '../shared/engineCommands.ts';
import type { EngineBridge } from './services.ts';

const DAEMON_LIMIT_MS = 120_000;

/**
 * Runs one command and answers its first message, which decides the outcome; later ones change nothing.
 * The daemon takes it when it is ready, else a process of its own.
 */
export function firstEngineMessage(
  engine: EngineBridge,
  payload: EnginePayload,
  label: string,
): Promise<EngineMessage> {
  const run = () =>
    new Promise<EngineMessage>((resolve, reject) => {
      const daemon = engine.getDaemon();
      const { promise } = daemon?.isReady
        ? daemon.send({ payload, onMessage: resolve, timeout: DAEMON_LIMIT_MS })
        : engine.spawnPython({ payload, label, onMessage: resolve });
      promise.then(() => reject(new Error('The engine ended without an answer')), reject);
    });
  return withSecondTry(run);
}
