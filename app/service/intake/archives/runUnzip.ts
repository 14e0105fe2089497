import type { EnginePayload } from '../../../shared/engineCommands.ts';
import type { ArchiveExtraction, ArchiveListing } from '../../../shared/intake/receivingCommands.ts';
import { runSeparateEngine } from '../../engine/runSeparateEngine.ts';
import { ArchiveStopped } from './ArchiveStopped.ts';
import { stopCode } from './archiveCodes.ts';

type Payload = EnginePayload<'intake_unzip'>;
type Answer<Mode> = Mode extends 'list' ? ArchiveListing : ArchiveExtraction;

/** Has the engine read an archive. It fails with `ArchiveStopped`. */
export async function runUnzip<Given extends Payload>(
  payload: Given,
  limitMs: number,
  onProgress?: (done: unknown, total: unknown) => void,
): Promise<Answer<Given['mode']>> {
  const { answer, failure, isKnown } = await runSeparateEngine({
    payload,
    label: 'IntakeUnzip',
    limitMs,
    onProgress: ({ done, total }) => onProgress?.(done, total),
  });
  if (!isKnown) throw new ArchiveStopped('archive_engine_unsupported');
  if (!answer?.ok) {
    throw new ArchiveStopped(stopCode(answer?.['code']), answer?.['reason'] ?? answer?.error ?? failure);
  }
  return answer as unknown as Answer<Given['mode']>;
}
