import type { ServiceMediator } from '../base/ServiceMediator.ts';

/** A large sheet takes a while to copy; nobody has to hear of that. */
const LATE_MS = 10_000;

let lateSteps = 0;

/** Says that sheets wait for their output folder, for as long as a step of some delivery does. */
export async function tellWhenLate<T>(bus: ServiceMediator, folder: string, step: Promise<T>): Promise<T> {
  let isLate = false;
  const timer = setTimeout(() => {
    isLate = true;
    lateSteps += 1;
    bus.notification('TroubleChanged', { spot: 'output', trouble: { kind: 'outputSilent', folder } });
  }, LATE_MS);
  try {
    return await step;
  } finally {
    clearTimeout(timer);
    if (isLate) lateSteps -= 1;
    if (isLate && lateSteps === 0) bus.notification('TroubleChanged', { spot: 'output', trouble: null });
  }
}
