import { ScreenMediator } from '../../ScreenMediator.ts';

/** Writes down what a nesting window of its own would report; the application opens none. */
export class NestMediator extends ScreenMediator {
  override init(): void {
    window.qk.onNestProgress((progress) => console.debug('[Nest window] progress', progress));
    window.qk.onNestComplete((result) => console.debug('[Nest window] complete', result));
    window.qk.onNestError((error) => console.warn('[Nest window] error', error));
  }
}
