import { parentPort, workerData } from 'node:worker_threads';
import { messageOf } from '../../shared/errors.ts';
import { groupPlacers } from '../groupflow/groupPlacers.ts';
import { jobNoFit } from './jobNoFit.ts';
import type { ThreadMessage, ThreadOrder } from './jobThread.ts';
import { placeSheet, tryRotations } from './placeSheet.ts';

const { job, rotationOptions } = workerData as ThreadOrder;
const tell = (message: ThreadMessage) => parentPort!.postMessage(message);
const nfp = jobNoFit(job.nestOptions);

try {
  const answer = rotationOptions
    ? await tryRotations(job, nfp, groupPlacers, rotationOptions)
    : await placeSheet(job, nfp, groupPlacers, {
        progress: (progress) => tell({ progress }),
        placed: (placed) => tell({ placed }),
      });
  tell({ answer });
} catch (error) {
  tell({ error: messageOf(error) });
}
