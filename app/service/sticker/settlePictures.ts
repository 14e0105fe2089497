import { messageOf } from '../../shared/errors.ts';
import type { Service } from '../base/Service.ts';
import { EngineEnded, withSecondTry } from '../engine/EngineEnded.ts';

/**
 * Has the engine settle pictures, well or not. What is left when a request ends is asked for again as long as each
 * request settles some: a large drop takes longer than one may. Fails only when the application has ended the engine.
 */
export async function settlePictures(
  left: () => string[],
  request: (jobIds: string[]) => Promise<unknown>,
  logger: Service['logger'],
): Promise<void> {
  for (let before = Infinity; left().length > 0 && left().length < before; ) {
    before = left().length;
    try {
      await withSecondTry(async () => left().length > 0 && request(left()));
    } catch (error) {
      if (error instanceof EngineEnded && error.onPurpose) throw error;
      logger.warn(`[Sticker] The engine did not finish its pictures: ${messageOf(error)}`);
    }
  }
}
