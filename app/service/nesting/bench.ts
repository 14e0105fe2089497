import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { makePdf } from '../../../engine/testing/makePdf.ts';
import { queueParts } from '../../../engine/testing/nestJob.ts';
import { runtime, setRuntime } from '../../node/runtime.ts';
import { getPolygonBounds, type Polygon } from '../../shared/geometry/polygon.ts';
import { singleParts } from '../groupflow/sampleJob.ts';
import { workFolderPath } from '../settings/workFolders.ts';
import { startNestingRoad } from './nestingStage.ts';

/** Copies of ten shapes: eight groups of their own and two single parts. */
const quantities = [30, 27, 24, 20, 16, 12, 11, 8, 1, 1];
const copies = quantities.reduce((sum, quantity) => sum + quantity);
const job = `mixed job of ${quantities.length} shapes and ${copies} copies on 600 × 400 mm`;

let measured: ReturnType<typeof nestMixedJob> | undefined;
const once = () => (measured ??= nestMixedJob());

export const benchmarks = [
  { name: `${job}, from Start to its PDF`, run: async () => ({ value: (await once()).seconds, unit: 's' }) },
  { name: `${job}, copies placed`, run: async () => ({ value: (await once()).placed, unit: 'copies' }) },
  { name: `${job}, yield`, run: async () => ({ value: (await once()).nestingYield, unit: '%' }) },
  { name: `${job}, longest pause of the application`, run: async () => ({ value: (await once()).pause, unit: 'ms' }) },
];

async function nestMixedJob() {
  const before = runtime();
  const userDataDir = mkdtempSync(join(tmpdir(), 'nesting-bench-'));
  setRuntime({ ...before, userDataDir });
  const road = await startNestingRoad(join(userDataDir, 'drop'));
  const pauses = monitorEventLoopDelay({ resolution: 1 });
  try {
    const items = queueSampleParts(userDataDir);
    pauses.enable();
    const { durationMs, totalParts, nestingYield, pdfResult } = await road.nest(items);
    pauses.disable();
    if (pdfResult !== 0) throw new Error('The sheet has no PDF');
    const rounded = (value: number) => Math.round(value * 10) / 10;
    return { seconds: rounded(durationMs / 1000), placed: totalParts, nestingYield, pause: rounded(pauses.max / 1e6) };
  } finally {
    road.stop();
    setRuntime(before);
    rmSync(userDataDir, { recursive: true, force: true, maxRetries: 5 });
  }
}

function queueSampleParts(folder: string) {
  const workFolder = workFolderPath('hotfolder');
  return singleParts(quantities.length).map(({ name: uuid, outline }, index) => {
    queueParts(workFolder, { [uuid]: makePdf(join(folder, `${uuid}.pdf`), pageOf(outline)) });
    const folderPath = join(workFolder, 'queued', uuid);
    return { uuid, folderPath, fileName: `${uuid}.pdf`, quantity: quantities[index]! };
  });
}

/** A page with the filled outline, whose edge then is the part's cut line. */
function pageOf(outline: Polygon) {
  const points = outline.map(({ x, y }) => ({ x: x * 10, y: y * 10 }));
  const { maxX, maxY } = getPolygonBounds(points);
  const lines = points.map(({ x, y }, index) => `${x + 5} ${maxY + 5 - y} ${index === 0 ? 'm' : 'l'}`);
  return { size: [maxX + 10, maxY + 10] as [number, number], content: `0.2 0.4 0.8 rg ${lines.join(' ')} h f` };
}
