import { JobThreads } from '../jobThreads.ts';
import { mupdfWasm } from '../pdf/mupdfWasm.ts';
import type { MeasuredPdf } from './coverSize.ts';

/** The application waits 5 s for each file and a minute more; four are measured at a time. */
const LONGEST_FOR_ONE = 15_000;

const threads = new JobThreads<string, MeasuredPdf>('measurePdf.worker', {
  shared: { mupdfWasm },
  worthAThread: 3,
  longestJob: LONGEST_FOR_ONE,
});

/** In the order of the files. */
export async function measurePdfs(paths: readonly string[]): Promise<MeasuredPdf[]> {
  const measured = new Map<string, MeasuredPdf>();
  await threads.run([...new Set(paths)], (path, outcome) => {
    measured.set(path, 'value' in outcome ? outcome.value : { isUnreadable: true });
  });
  return paths.map((path) => measured.get(path)!);
}
