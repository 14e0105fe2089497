/*
 * Serves `makeCutLine` as the job of a thread, with `hasGrown` alongside.
 */
import { serveJobs } from './jobThreads.ts';
import { makeCutLine } from './outline/makeCutLine.ts';
import { hasGrown } from './pdf/mupdfWasm.ts';

serveJobs(makeCutLine, hasGrown);
