/** In milliseconds, the same in all threads, and whatever happens to the computer's clock meanwhile. */
export function steadyTime(): number {
  return Number(process.hrtime.bigint() / 1_000_000n);
}
