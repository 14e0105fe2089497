import { copyFileSync, mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { makePdf } from '../../../engine/testing/makePdf.ts';
import { runtime, setRuntime } from '../../node/runtime.ts';
import type { QueuedPartRow } from '../../shared/jobs.ts';
import { serviceMediator } from '../base/ServiceMediator.ts';
import { startHotFolder } from './hotFolderStage.ts';

const PARTS = 200;
/** Every twentieth file is damaged. */
const isDamaged = (index: number) => index % 20 === 7;

let measured: ReturnType<typeof takeIn> | undefined;
const once = () => (measured ??= takeIn());

export const benchmarks = [
  {
    name: `${PARTS} PDFs dropped at once, from the copy to parts ready for nesting`,
    run: async () => ({ value: (await once()).seconds, unit: 's' }),
  },
  {
    name: 'longest pause of the application meanwhile',
    run: async () => ({ value: (await once()).longestPause, unit: 'ms' }),
  },
];

/** Drops the files into a hot folder of its own and waits until the list says that every part is done. */
async function takeIn(): Promise<{ seconds: number; longestPause: number }> {
  const before = runtime();
  const userDataDir = mkdtempSync(join(tmpdir(), 'hot-folder-bench-'));
  setRuntime({ ...before, userDataDir });
  const dropFolder = join(userDataDir, 'drop');
  mkdirSync(dropFolder);
  const good = makePdf(join(userDataDir, 'good.pdf'), {
    size: [170, 230],
    content: '0.9 0.3 0.2 rg 20 20 m 150 40 l 140 120 150 190 90 210 c 30 180 l h f',
  });
  const { services, stop } = await startHotFolder(dropFolder);
  const pauses = watchForPauses();
  try {
    const list = wholeList();
    const started = performance.now();
    for (let index = 0; index < PARTS; index += 1) {
      const path = join(dropFolder, `part ${index}.pdf`);
      if (isDamaged(index)) writeFileSync(path, '%PDF-1.4 damaged %%EOF');
      else copyFileSync(good, path);
    }
    await list;
    const seconds = round((performance.now() - started) / 1000);
    const longestPause = round(pauses.stop());
    check(await services.startInit.getQueuedThumb(), readdirSync(dropFolder));
    return { seconds, longestPause };
  } finally {
    pauses.stop();
    stop();
    setRuntime(before);
    rmSync(userDataDir, { recursive: true, force: true, maxRetries: 5 });
  }
}

/** Resolves when all parts have been reported to have their outlines and their thumbnails. */
function wholeList(): Promise<void> {
  let outlines = false;
  let thumbnails = false;
  return new Promise((resolve) => {
    serviceMediator.addObserver('ReceiveQueuedList', null, (list) => {
      outlines ||= list.svgConvertComplete;
      thumbnails ||= list.thumbsComplete;
      if (outlines && thumbnails) resolve();
    });
  });
}

function check(parts: QueuedPartRow[], left: string[]): void {
  const damaged = Array.from({ length: PARTS }, (_, index) => index).filter(isDamaged).length;
  const ready = parts.filter((part) => part.ready).length;
  const failed = parts.filter((part) => part.verify_status === 'fail' && part.fail_reason).length;
  if (ready !== PARTS - damaged || failed !== damaged || left.length > 0) {
    throw new Error(`Of ${PARTS} parts ${ready} are ready, ${failed} failed and ${left.length} were not taken in`);
  }
}

/** Looks at the clock all the time: what comes late was kept waiting. */
function watchForPauses(): { stop(): number } {
  const every = 2;
  let longest = 0;
  let last = performance.now();
  const timer = setInterval(() => {
    const now = performance.now();
    longest = Math.max(longest, now - last - every);
    last = now;
  }, every);
  return {
    stop() {
      clearInterval(timer);
      return longest;
    },
  };
}

const round = (value: number) => Math.round(value * 10) / 10;
