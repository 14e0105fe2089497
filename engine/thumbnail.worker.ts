/*
 * Serves thumbnail jobs by handing drawThumbnail and hasGrown to serveJobs.
 */
import { serveJobs } from './jobThreads.ts';
import { hasGrown } from './pdf/mupdfWasm.ts';
import { drawThumbnail } from './pdf/thumbnail.ts';

serveJobs(drawThumbnail, hasGrown);
