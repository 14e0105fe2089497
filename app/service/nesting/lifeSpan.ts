/** Lets an application die in the middle of its work, for tests. */

/** After so many more changes to files and databases it is dead: nothing that it began goes on. */
export const life = { steps: Number.POSITIVE_INFINITY };

const CHANGES = ['mkdir', 'copyFile', 'link', 'rename', 'rm', 'writeFile'];

/** What the system has been asked for and has not answered yet. */
const underWay = new Set<unknown>();

/** The module `node:fs/promises` as a mortal application has it. */
export function filesWhileAlive<Files extends object>(real: Files): Files {
  const mortal = Object.entries(real).map(([name, work]) => {
    if (typeof work !== 'function') return [name, work];
    return [name, CHANGES.includes(name) ? whileAlive(work) : followed(work)];
  });
  return Object.fromEntries(mortal);
}

export function whileAlive<Given extends unknown[], T>(work: (...given: Given) => Promise<T>) {
  const change = followed(work);
  return (...given: Given): Promise<T> => (life.steps-- > 0 ? change(...given) : new Promise(() => {}));
}

function followed<Given extends unknown[], Answer>(work: (...given: Given) => Answer) {
  return (...given: Given): Answer => {
    const answer = work(...given);
    if (answer instanceof Promise) {
      underWay.add(answer);
      const end = () => underWay.delete(answer);
      answer.then(end, end);
    }
    return answer;
  };
}

/** Whether the system has answered everything that it was asked for. */
export const hasAllAnswers = () => underWay.size === 0;

/** Whether the application dies, after so many steps, before the work is done. */
export async function diesWithin(steps: number, work: () => Promise<unknown>): Promise<boolean> {
  life.steps = steps;
  const done = work();
  while (life.steps >= 0 && (await Promise.race([done.then(() => false), pause(1)]))) {}
  // Whatever is answered later would find itself alive again, beside the next application.
  do await pause(20);
  while (!hasAllAnswers());
  const died = life.steps < 0;
  life.steps = Number.POSITIVE_INFINITY;
  return died;
}

const pause = (ms: number) => new Promise<true>((resolve) => setTimeout(() => resolve(true), ms));
