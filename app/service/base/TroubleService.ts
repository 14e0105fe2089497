import type { Payload, Responds } from '../../shared/mediator/events.ts';
import type { Trouble, TroubleSpot } from '../../shared/troubles.ts';
import { Service } from './Service.ts';

/** Remembers what is wrong at present, for pages that are loaded after it was told. */
export class TroubleService extends Service implements Responds<'TroubleChanged' | 'TellTroublesAgain'> {
  readonly #present = new Map<TroubleSpot, Trouble>();

  respondToTroubleChanged({ spot, trouble }: Payload<'TroubleChanged'>): void {
    if (trouble) this.#present.set(spot, trouble);
    else this.#present.delete(spot);
  }

  respondToTellTroublesAgain(): void {
    for (const [spot, trouble] of this.#present) this.mediator.notification('TroubleChanged', { spot, trouble });
  }
}
