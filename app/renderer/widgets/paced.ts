/** Runs at the first call, and then after a pause at the earliest: all calls that come in it lead to one more run. */
export function paced(run: () => void, pauseMs: () => number): () => void {
  let isPausing = false;
  let isCalled = false;
  return function call() {
    isCalled = true;
    if (isPausing) return;
    isPausing = true;
    isCalled = false;
    run();
    setTimeout(() => {
      isPausing = false;
      if (isCalled) call();
    }, pauseMs());
  };
}
