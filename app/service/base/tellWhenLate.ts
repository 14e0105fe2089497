import type { ServiceMediator } from './ServiceMediator.ts';

/** What waits for its folder. */
const TROUBLES = { output: 'outputSilent', intake_base: 'intakeSilent' } as const;

/** A large file takes a while to copy; nobody has to hear of that. */
const LATE_MS = 10_000;

const lateSteps = { output: 0, intake_base: 0 };

/** Says that something waits for a folder, for as long as any step there does. */
export async function tellWhenLate<T>(
  bus: ServiceMediator,
  spot: keyof typeof TROUBLES,
  folder: string,
  step: Promise<T>,
): Promise<T> {
  let isLate = false;
  const timer = setTimeout(() => {
    isLate = true;
    lateSteps[spot] += 1;
    bus.notification('TroubleChanged', { spot, trouble: { kind: TROUBLES[spot], folder } });
  }, LATE_MS);
  try {
    return await step;
  } finally {
    clearTimeout(timer);
    if (isLate) lateSteps[spot] -= 1;
    if (isLate && lateSteps[spot] === 0) bus.notification('TroubleChanged', { spot, trouble: null });
  }
}
