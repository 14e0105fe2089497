import type { ServiceMediator } from './ServiceMediator.ts';

/** What waits for its folder. */
const TROUBLES = { output: 'outputSilent', intake_base: 'intakeSilent' } as const;

/** A large file takes a while to copy; nobody has to hear of that. */
const LATE_MS = 10_000;

/** For each late step its folder. */
const late: Record<keyof typeof TROUBLES, string[]> = { output: [], intake_base: [] };

/** Says that something waits for a folder, for as long as any step there does. */
export async function tellWhenLate<T>(
  bus: ServiceMediator,
  spot: keyof typeof TROUBLES,
  folder: string,
  step: Promise<T>,
): Promise<T> {
  const folders = late[spot];
  const tellOf = (waitedFor: string | undefined) =>
    bus.notification('TroubleChanged', {
      spot,
      trouble: waitedFor === undefined ? null : { kind: TROUBLES[spot], folder: waitedFor },
    });
  let isLate = false;
  const timer = setTimeout(() => {
    isLate = true;
    folders.push(folder);
    tellOf(folder);
  }, LATE_MS);
  try {
    return await step;
  } finally {
    clearTimeout(timer);
    if (isLate) folders.splice(folders.indexOf(folder), 1);
    if (isLate && !folders.includes(folder)) tellOf(folders.at(-1));
  }
}
