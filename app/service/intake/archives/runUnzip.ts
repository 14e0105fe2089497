import { once } from 'node:events';
import type { EngineMessage, EnginePayload } from '../../../shared/engineCommands.ts';
import { messageOf } from '../../../shared/errors.ts';
import type { ArchiveExtraction, ArchiveListing } from '../../../shared/intake/receivingCommands.ts';
import { hasEnded } from '../../engine/engineProcesses.ts';
import { spawnPython } from '../../engine/spawnPython.ts';
import { ArchiveStopped } from './ArchiveStopped.ts';
import { stopCode } from './archiveCodes.ts';

type Payload = EnginePayload<'intake_unzip'>;
type Answer<Mode> = Mode extends 'list' ? ArchiveListing : ArchiveExtraction;

/**
 * Has the engine read an archive, in a process of its own: a large one may take half an hour. It fails with
 * `ArchiveStopped`, and by then the process is gone and writes nothing more.
 */
export async function runUnzip<Given extends Payload>(
  payload: Given,
  limitMs: number,
  onProgress?: (done: unknown, total: unknown) => void,
): Promise<Answer<Given['mode']>> {
  let answer: EngineMessage | undefined;
  let isKnown = true;
  const { promise, child } = spawnPython({
    payload,
    label: 'IntakeUnzip',
    timeout: limitMs,
    logArgs: false,
    onMessage: (message) => {
      if (typeof message.ok === 'boolean') answer = message;
      else if (message.progress) onProgress?.(message.done, message.total);
    },
    onStderr: (line) => {
      if (line.includes("not type 'intake_unzip'")) isKnown = false;
    },
  });
  const failure = await promise.then(() => null, messageOf);
  if (child.pid && !hasEnded(child)) await once(child, 'exit');

  if (!isKnown) throw new ArchiveStopped('archive_engine_unsupported');
  if (!answer?.ok) {
    throw new ArchiveStopped(stopCode(answer?.['code']), answer?.['reason'] ?? answer?.error ?? failure);
  }
  return answer as unknown as Answer<Given['mode']>;
}
