import { join } from 'node:path';
import { writeScans } from '../engine/testing/writeManyPages.ts';
import { answerWithin } from './shared/timeLimit.ts';
import { exitOf, TestApplication } from './testApplication.ts';

export const benchmarks = [
  { name: 'start to first paint', run: firstPaint },
  { name: 'one call of a page to the application', run: pageCall },
  { name: 'flip to a sheet of scans that was drawn ahead', run: sheetFlip },
];

/** Longer than a start takes on the busiest machine. */
const PAINT_LIMIT_MS = 120_000;

/** The second start, as on any day but the first. */
async function firstPaint() {
  const application = new TestApplication();
  try {
    const first = await application.startForTools();
    await untilPainted(application);
    first.kill();
    await exitOf(first);
    const started = Date.now();
    await application.startForTools();
    return { value: (await untilPainted(application)) - started, unit: 'ms' };
  } finally {
    await application.remove();
  }
}

async function pageCall() {
  const application = new TestApplication();
  try {
    await application.startForTools();
    await untilPainted(application);
    const calls = 500;
    const milliseconds = await application.run(`(async () => {
      const started = performance.now();
      for (let call = 0; call < ${calls}; call++) await qk.invoke('app:get-version');
      return performance.now() - started;
    })()`);
    return { value: Math.round((Number(milliseconds) / calls) * 100) / 100, unit: 'ms' };
  } finally {
    await application.remove();
  }
}

/** In a book of 350 MB. */
async function sheetFlip() {
  const application = new TestApplication();
  try {
    await application.startForTools();
    await untilPainted(application);
    const book = join(application.userDataDir, 'scans.pdf');
    await writeScans(book);
    const flips = (await application.run(`(async () => {
      const pause = (ms) => new Promise((resolve) => setTimeout(resolve, ms));
      const until = async (isSo) => { while (!isSo()) await pause(1) };
      const isDrawn = () => document.querySelectorAll('.imp-pictures canvas').length === 2;
      document.querySelector('[data-menu=impose]').click();
      await qk.invoke('impose:jobs:add', { paths: [${JSON.stringify(book)}] });
      await until(() => document.querySelector('.imp-badge.ready'));
      document.querySelector('.imp-job').click();
      await until(isDrawn);
      const flips = [];
      while (flips.length < 9) {
        await pause(3000);
        const started = performance.now();
        imposeNext.click();
        await until(isDrawn);
        flips.push(performance.now() - started);
      }
      return flips.sort((one, other) => one - other);
    })()`)) as number[];
    return { value: flips[4]!, unit: 'ms' };
  } finally {
    await application.remove();
  }
}

/** Time of the first paint, in milliseconds since 1970. */
async function untilPainted(application: TestApplication): Promise<number> {
  const limit = Date.now() + PAINT_LIMIT_MS;
  while (Date.now() < limit) {
    const paint = application.run(
      `performance.timeOrigin + (performance.getEntriesByName('first-contentful-paint')[0]?.startTime ?? NaN)`,
    );
    // The window is not there yet, or its page is stuck.
    const painted = await answerWithin(limit - Date.now(), paint).catch(() => null);
    if (typeof painted === 'number' && painted > 0) return Math.round(painted);
    await new Promise((resolve) => setTimeout(resolve, 20));
  }
  throw new Error(`The window shows nothing. The application's last words: ${application.log().slice(-500)}`);
}
