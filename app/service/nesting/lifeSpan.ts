/** Lets an application die in the middle of its work, for tests. */

/** After so many more changes to files and databases it is dead: nothing that it began goes on. */
export const life = { steps: Number.POSITIVE_INFINITY };

const CHANGES = ['mkdir', 'copyFile', 'link', 'rename', 'rm', 'writeFile'];

/** The module `node:fs/promises` as a mortal application has it. */
export function filesWhileAlive<Files extends object>(real: Files): Files {
  const changes = Object.entries(real).filter(([name]) => CHANGES.includes(name));
  return { ...real, ...Object.fromEntries(changes.map(([name, work]) => [name, whileAlive(work)])) };
}

export function whileAlive<Given extends unknown[], T>(work: (...given: Given) => Promise<T>) {
  return (...given: Given): Promise<T> => (life.steps-- > 0 ? work(...given) : new Promise(() => {}));
}

/** Whether the application dies, after so many steps, before the work is done. */
export async function diesWithin(steps: number, work: () => Promise<unknown>): Promise<boolean> {
  life.steps = steps;
  const done = work();
  while (life.steps >= 0 && (await Promise.race([done.then(() => false), pause(1)]))) {}
  await pause(20); // What was under way comes to its end.
  const died = life.steps < 0;
  life.steps = Number.POSITIVE_INFINITY;
  return died;
}

const pause = (ms: number) => new Promise<true>((resolve) => setTimeout(() => resolve(true), ms));
