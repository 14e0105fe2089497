const BETWEEN_LOOKS = 1000;

/**
 * Works on the parts that are there, and on those that come in while a slow one takes its time: none has to wait for
 * it. `workOnNew` leaves out what was begun before.
 */
export async function withNewcomers(workOnNew: () => Promise<void>): Promise<void> {
  const runs = [workOnNew()];
  const looks = setInterval(() => runs.push(workOnNew().catch(() => undefined)), BETWEEN_LOOKS);
  try {
    for (const run of runs) await run;
  } finally {
    clearInterval(looks);
  }
}
