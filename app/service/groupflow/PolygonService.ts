import type { EngineMessage, EnginePayload } from '../../shared/engineCommands.ts';
import type { Responds } from '../../shared/mediator/events.ts';
import { Service } from '../base/Service.ts';
import { spawnPython } from '../engine/spawnPython.ts';
import { extractRemnant, type SvgRemnant } from './svgRemnant.ts';

const FAILED = '폴리곤 변환 실패';

/** Turns drawn outlines into polygons, and finds what a drawing of a nested sheet leaves free. */
export class PolygonService extends Service implements Responds<'SvgToPolygon'> {
  /** Fulfilled with the engine's result. The order itself gets the tolerances that hold for every run. */
  respondToSvgToPolygon(order: EnginePayload): Promise<EngineMessage> {
    const payload = Object.assign(order, { tolerance: 0.5, num_samples: 50 });
    return new Promise((resolve, reject) => {
      const onMessage = (message: EngineMessage) => {
        if (message['type'] !== 'polygon_result') return;
        if (message.ok) resolve(message);
        else reject(new Error(message.error || FAILED));
      };
      const { promise } = spawnPython({ payload, timeout: 120_000, label: 'Polygon', onMessage });
      promise.then(() => reject(new Error(FAILED)), reject);
    });
  }

  async extractRemnant(drawing: string, marginMM?: number): Promise<SvgRemnant | null> {
    return extractRemnant(drawing, marginMM);
  }
}
